import type { Unchecked, WindowServedCalls } from "../../../modules/cmd/pluginMsg.ts";
import { name } from "../../../modules/ovtools/other/fields.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toast } from "../../ui/overlays.ts";
import { isDialogShown } from "../userAttention.ts";
import type { PluginClient } from "./client.ts";
import { annotate, clearNotes, getMessage } from "./messageNotes.ts";
import "./composerHooks.ts";

type Answer<Type extends keyof WindowServedCalls> = WindowServedCalls[Type]["answer"];
type WindowCalls = {
  [Type in keyof WindowServedCalls]: (
    client: PluginClient,
    pluginId: string,
    payload: Unchecked<WindowServedCalls[Type]["payload"]>,
    /** Whether the call comes from one of the plugin's screens, and so from a user action. */
    byUser: boolean,
  ) => Answer<Type> | Promise<Answer<Type>>;
};

/** The calls of plugins that the window handles. If one throws, the plugin gets the error message. */
export const windowCalls: WindowCalls = {
  "composer.insert": ({ root }, _id, { text, opts }, byUser) => {
    const { dialogId } = (opts ?? {}) as { dialogId?: unknown };
    const refusal = root.$broadcast("pluginComposerInsert", [String(text ?? ""), { dialogId, byUser }]);
    if (refusal) throw new Error(refusal);
  },
  "context.get": (client) => client.context(),
  "context.ensureFile": async ({ downloads }, id, { fileRef }) =>
    downloads.start(id, "download.serverFile", { fileRef }).result,
  notify: (_client, id, { level, text }) => {
    if (level === "error") console.error(`[plugin:${id}] ${text}`);
    toast(name(text), level === "error" ? "error" : "info");
  },
  alert: ({ root }, id, { text, ok }) => {
    console.error(`[plugin:${id}] ${text}`);
    const button = typeof ok === "string" && ok ? ok : undefined;
    return new Promise((closed) => {
      root.$broadcast("ErrorMsg", [-1, String(text ?? ""), undefined, closed, button]);
    });
  },
  "client.reload": async (_client, id): Promise<false> => {
    console.warn(`[plugin:${id}] client reload requested`);
    // The page is about to disappear, so this never resolves.
    if (await ovService.reloadClientDialog()) await new Promise(() => {});
    return false;
  },
  "panel.open": ({ panels }, id, { name }, byUser) => panels.open(id, String(name), byUser),
  "panel.close": ({ panels }, id, { name }) => panels.close(id, String(name)),
  "contribution.setState": ({ contributions }, id, { id: item, state }) =>
    contributions.setState(id, String(item), (state ?? {}) as object),
  "message.replay": ({ stream }, id, { dialogId }) => stream.replay(id, String(dialogId)),
  "message.get": ({ renderer }, id, { dialogId, msgIdx }) => getMessage(renderer, id, String(dialogId), Number(msgIdx)),
  "message.annotate": ({ root, renderer }, id, { dialogId, msgIdx, note }) => {
    const dialog = String(dialogId);
    annotate(renderer, id, dialog, Number(msgIdx), note);
    // Keeps the dialog scrolled to its end if the user is there. Elsewhere the browser keeps the scroll position.
    if (isDialogShown(root, dialog)) renderer.scrollDown?.(dialog);
  },
  "message.clearNotes": ({ renderer }, id, { dialogId }) =>
    clearNotes(renderer, id, dialogId ? String(dialogId) : undefined),
};
