import type { ContributionState, PluginCalls } from "../../client/modules/cmd/pluginMsg.ts";
import type { MessageNote } from "../../client/modules/cmd/pluginRecords.ts";

/** What the plugin's process has to talk to the host with. */
interface Line {
  request(type: string, payload: unknown): Promise<unknown>;
  newDownloadId(): string;
  report(details: unknown): void;
}

export type HostApi = ReturnType<typeof createHostApi>;

/** All that a plugin's background module can ask for. Every call fails with the text of what went wrong. */
export function createHostApi({ request, newDownloadId, report }: Line) {
  const ask = <T extends keyof PluginCalls>(
    type: T,
    payload: PluginCalls[T]["payload"],
  ): Promise<PluginCalls[T]["answer"]> => request(type, payload) as Promise<PluginCalls[T]["answer"]>;

  return {
    composer: {
      /** Adds a text to the message that the user is writing. */
      insert: (text: string, opts: { dialogId?: string } = {}) => ask("composer.insert", { text, opts }),
    },
    storage: {
      get: (key: string) => ask("storage.get", { key }),
      set: (key: string, value: unknown) => ask("storage.set", { key, value }),
    },
    context: {
      get: () => ask("context.get", {}),
      ensureFile: (fileRef: unknown) => ask("context.ensureFile", { fileRef }),
      /** From now on, and until this process ends, "context.changed" tells of the dialog on the screen. */
      subscribe: () => ask("context.subscribe", {}),
      unsubscribe: () => ask("context.unsubscribe", {}),
    },
    /** A short notice; an error when the level is "error". */
    notify: (level: string, text: string) => ask("notify", { level, text }),
    /** A message that the user has to close; `ok` names its button. */
    alert: (text: string, opts: { ok?: string } = {}) => ask("alert", { text, ...opts }),
    client: {
      /** Asks the user whether the window may be loaded anew; false when not. */
      reload: () => ask("client.reload", {}),
    },
    panel: {
      open: (name: string) => ask("panel.open", { name }),
      close: (name: string) => ask("panel.close", { name }),
    },
    contribution: {
      setState: (id: string, state: ContributionState) => ask("contribution.setState", { id, state }),
    },
    /** For plugins with the capability "chatMessages". */
    message: {
      /** "message.rendered" tells of drawn messages from now on, also after a restart of the client. */
      subscribe: () => ask("message.subscribe", {}),
      unsubscribe: () => ask("message.unsubscribe", {}),
      /** Sends what is drawn already once more, except for messages with a note of this plugin. */
      replay: (dialogId: string) => ask("message.replay", { dialogId }),
      get: (dialogId: string, msgIdx: number) => ask("message.get", { dialogId, msgIdx }),
      annotate: (dialogId: string, msgIdx: number, note: MessageNote | null) =>
        ask("message.annotate", { dialogId, msgIdx, note }),
      clearNotes: (dialogId: string | null = null) => ask("message.clearNotes", { dialogId }),
    },
    download: {
      /** "svc.download.…" messages tell how it goes on. */
      url: (url: string, { dest }: { dest: string }) => ask("download.url", { id: newDownloadId(), url, dest }),
      cancel: (id: string) => ask("download.cancel", { id }),
    },
    fs: {
      tempPath: () => ask("fs.tempPath", {}),
      dataPath: () => ask("fs.dataPath", {}),
    },
    diagnostics: { report },
  };
}
