// The panel for editing the glossary. The background script stores it and adds the notes.
const texts = {
  en: require("./i18n/en.json"),
  ru: require("./i18n/ru.json"),
  uk: require("./i18n/uk.json"),
};

let stopListening = [];

exports.mount = async (node, { host, bus, slot, lang }) => {
  const words = texts[lang];
  const hint = Object.assign(document.createElement("p"), { textContent: words.hint });
  const text = Object.assign(document.createElement("textarea"), { placeholder: words.example, ariaLabel: words.name });
  text.style.cssText = "flex: 1; resize: none";
  node.style.cssText = "display: flex; flex-direction: column; gap: 8px";
  node.append(hint, text);
  text.value = (await host.storage.get("glossary")) ?? "";

  const save = () => bus.send("change", text.value);
  slot.setFooter({ actions: [{ label: words.save, primary: true, onClick: save }] });
  stopListening = [
    bus.on("saved", () => slot.setFooter({ status: words.saved })),
    bus.on("failed", (reason) => slot.setFooter({ status: reason })),
  ];
};

/** Removes the listeners, which would otherwise stay active after the panel is closed. */
exports.unmount = () => {
  for (const stop of stopListening) stop();
};
