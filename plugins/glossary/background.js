// Explains abbreviations below the messages that contain them. This script runs in a process of its own, which is started
// on demand and stopped after a minute without work.
const { explain, readTerms } = require("./terms.js");

exports.start = ({ host, send }) => {
  const loaded = host.storage.get("glossary").then((text) => readTerms(text ?? ""));
  let terms = loaded;

  /** Adds a note to each message that contains a known abbreviation. */
  async function annotate({ dialogId, items }) {
    const known = await terms;
    for (const { msgIdx, text, state } of items) {
      const meaning = state === "removed" ? "" : explain(text, known);
      // Fails if the message is no longer displayed, which can be ignored.
      if (meaning) await host.message.annotate(dialogId, msgIdx, { text: meaning }).catch(() => {});
    }
  }

  /** Stores the text from the panel and updates the notes. */
  async function change(text) {
    await host.storage.set("glossary", text);
    terms = Promise.resolve(readTerms(text));
    // The subscription persists after a restart of the client.
    await host.message.subscribe();
    await host.message.clearNotes();
    const { dialogId } = await host.context.get();
    await host.message.replay(dialogId);
    send("saved");
  }

  async function handleMessage({ type, payload }) {
    if (type === "contribution") {
      await host.panel.open("settings").finally(() => host.contribution.setState("open", { loading: false }));
    } else if (type === "message.rendered") {
      await annotate(payload);
    } else if (type === "context.changed") {
      // Requests the messages that were displayed before this process started or before a term was added.
      await host.message.replay(payload.dialogId);
    } else if (type === "change") {
      await change(payload).catch(({ message }) => send("failed", message));
    } else if (type === "health.check") {
      await loaded.catch(({ message }) => host.diagnostics.report({ hint: `The glossary can't be read: ${message}` }));
    }
  }

  return {
    // An uncaught error would end the process. Output on the console appears in the plugin's diagnostics.
    onMessage: (message) => handleMessage(message).catch(console.error),
    collectDiagnostics: async () => ({ terms: (await terms).size }),
  };
};
