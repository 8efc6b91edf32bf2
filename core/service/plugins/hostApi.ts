import type { ContributionState, PluginCalls } from "../../client/modules/cmd/pluginMsg.ts";
import type { MessageNote } from "../../client/modules/cmd/pluginRecords.ts";

/** The connection from the plugin's process to the host. */
interface HostConnection {
  request(type: string, payload: unknown): Promise<unknown>;
  newDownloadId(): string;
  report(details: unknown): void;
}

export type HostApi = ReturnType<typeof createHostApi>;

/** Creates the API for a plugin's background module. Every call rejects with a message if it fails. */
export function createHostApi({ request, newDownloadId, report }: HostConnection) {
  const ask = <T extends keyof PluginCalls>(
    type: T,
    payload: PluginCalls[T]["payload"],
  ): Promise<PluginCalls[T]["answer"]> => request(type, payload) as Promise<PluginCalls[T]["answer"]>;

  return {
    composer: {
      /** Adds text to the message that the user is writing. */
      insert: (text: string, opts: { dialogId?: string } = {}) => ask("composer.insert", { text, opts }),
    },
    storage: {
      get: (key: string) => ask("storage.get", { key }),
      set: (key: string, value: unknown) => ask("storage.set", { key, value }),
    },
    context: {
      get: () => ask("context.get", {}),
      ensureFile: (fileRef: unknown) => ask("context.ensureFile", { fileRef }),
      /** Sends "context.changed" whenever another dialog is opened, until this process ends. */
      subscribe: () => ask("context.subscribe", {}),
      unsubscribe: () => ask("context.unsubscribe", {}),
    },
    /** Shows a short notification, as an error if the level is "error". */
    notify: (level: string, text: string) => ask("notify", { level, text }),
    /** Shows a message that the user has to close. `ok` is the text of its button. */
    alert: (text: string, opts: { ok?: string } = {}) => ask("alert", { text, ...opts }),
    client: {
      /** Asks the user whether to reload the window. Resolves to false if they decline. */
      reload: () => ask("client.reload", {}),
    },
    panel: {
      open: (name: string) => ask("panel.open", { name }),
      close: (name: string) => ask("panel.close", { name }),
    },
    contribution: {
      setState: (id: string, state: ContributionState) => ask("contribution.setState", { id, state }),
    },
    /** Requires the capability "chatMessages". */
    message: {
      /** Sends "message.rendered" for each displayed message from now on, also after a restart of the client. */
      subscribe: () => ask("message.subscribe", {}),
      unsubscribe: () => ask("message.unsubscribe", {}),
      /** Sends the displayed messages again, except those with a note from this plugin. */
      replay: (dialogId: string) => ask("message.replay", { dialogId }),
      get: (dialogId: string, msgIdx: number) => ask("message.get", { dialogId, msgIdx }),
      annotate: (dialogId: string, msgIdx: number, note: MessageNote | null) =>
        ask("message.annotate", { dialogId, msgIdx, note }),
      clearNotes: (dialogId: string | null = null) => ask("message.clearNotes", { dialogId }),
    },
    download: {
      /** Reports progress and result in "svc.download.…" messages. */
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
