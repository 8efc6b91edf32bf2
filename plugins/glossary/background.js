// Explains abbreviations below the messages that use them. This part runs in a process of its own: it is started when
// there is something for it, and stopped when it has been idle for a minute.
const { explain, readTerms } = require("./terms.js");

exports.start = ({ host, send }) => {
  const loaded = host.storage.get("glossary").then((text) => readTerms(text ?? ""));
  let terms = loaded;

  /** Writes what is in the glossary below each message. */
  async function annotate({ dialogId, items }) {
    const known = await terms;
    for (const { msgIdx, text, state } of items) {
      const meaning = state === "removed" ? "" : explain(text, known);
      // A message can scroll out of the history meanwhile; then there is nothing to explain.
      if (meaning) await host.message.annotate(dialogId, msgIdx, { text: meaning }).catch(() => {});
    }
  }

  /** Takes the text of the screen, and explains anew what is in view. */
  async function change(text) {
    await host.storage.set("glossary", text);
    terms = Promise.resolve(readTerms(text));
    // From now on the window tells this process of messages, also after a restart.
    await host.message.subscribe();
    await host.message.clearNotes();
    const { dialogId } = await host.context.get();
    await host.message.replay(dialogId);
    send("saved");
  }

  async function hear({ type, payload }) {
    if (type === "contribution") {
      await host.panel.open("settings").finally(() => host.contribution.setState("open", { loading: false }));
    } else if (type === "message.rendered") {
      await annotate(payload);
    } else if (type === "context.changed") {
      // What was drawn before this part has worked, or before a term was known, comes only when it is asked for.
      await host.message.replay(payload.dialogId);
    } else if (type === "change") {
      await change(payload).catch(({ message }) => send("failed", message));
    } else if (type === "health.check") {
      await loaded.catch(({ message }) => host.diagnostics.report({ hint: `The glossary can't be read: ${message}` }));
    }
  }

  return {
    // A failure that nobody catches ends the process. What is written on the console stands in its diagnostics.
    onMessage: (message) => hear(message).catch(console.error),
    collectDiagnostics: async () => ({ terms: (await terms).size }),
  };
};
