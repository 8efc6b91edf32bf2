/** The plugin service of the window, with the messages of a conference. The host only records what it receives. */
import type { HostBridge } from "../../core/client/modules/cmd/bridge.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { PluginEnvelope } from "../../core/client/modules/cmd/pluginMsg.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import "./messagesPage.ts";
import { HotkeyManager } from "../../core/client/modules/ovtools/ovService/hotkeyManager.ts";
import { ovService } from "../../core/client/modules/ovtools/ovService/ovServices.ts";
import { messageActions, toolbarActions } from "../../core/client/source/service/contributionPoints.ts";
import { messageAround } from "../../core/client/source/service/ovMessageRender/drawnMessages.ts";
import { PluginClient } from "../../core/client/source/service/plugins/client.ts";
import { until } from "../until.ts";
import type { MessagesPage } from "./messagesPage.ts";

const { root } = ovComponents;
const { render } = globalThis as unknown as MessagesPage;
ovService._hotkeys = new HotkeyManager();
const client = new PluginClient(root, render);
const files: Record<string, string> = {};
const sent: PluginEnvelope[] = [];
let asked = 0;

root.$on("pluginClient.messageRendered", (_event, [message]) =>
  client.handlers["pluginClient.messageRendered"](message),
);
globalThis.orvaneHost = {
  send(_channel: string, [, envelope]: [code: string, envelope: PluginEnvelope]) {
    const { type, payload, reqId, pluginId = "" } = envelope;
    if (type !== "module.read") return void sent.push(envelope);
    const text = files[(payload as { path: string }).path];
    const answer = { type: "ack", pluginId, dst: "ui", payload: text, ...(reqId && { reqId }) } as const;
    queueMicrotask(() => hear(text === undefined ? { ...answer, error: "entry file does not exist" } : answer));
  },
} as unknown as HostBridge;

const hear = (envelope: PluginEnvelope): void => client.handlers["pluginClient.envelope"](envelope);

function activate(manifest: object, messageStream = false): void {
  const payload = { id: "test", codePath: "", manifest: { name: "Test", kind: "ui+bg", entry: {}, ...manifest } };
  hear({ type: "activate", pluginId: "test", payload: { ...payload, messageStream } });
}

/** Sends a request as the plugin's process does. Returns the result or the error. */
async function call(type: string, payload: object = {}): Promise<unknown> {
  const reqId = `test:${++asked}`;
  hear({ type, pluginId: "test", src: "bg", dst: "host", payload, reqId });
  const answer = await until(`an answer to ${type}`, () => sent.find((envelope) => envelope.reqId === reqId));
  return answer.error ?? answer.payload;
}

/** Returns the plugin's entries in the menu of a message. */
function menuOf(index: number): string[] {
  const message = messageAround(document.querySelector(`#hsMsg-${index}`) as Element);
  const chosen = { message } as Parameters<typeof messageActions.offered>[0];
  return messageActions.offered(chosen, "plugins").map((action) => action.label(chosen));
}

const tools = { client, files, sent, activate, hear, call, menuOf, toolbarActions, until, types: CMD.msgType };
export type PluginsPage = typeof tools & MessagesPage;
Object.assign(globalThis, tools);
