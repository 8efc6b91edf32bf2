// A list of ready-made answers. A click inserts one into the message that the user is writing.
const texts = {
  en: require("./i18n/en.json"),
  ru: require("./i18n/ru.json"),
  uk: require("./i18n/uk.json"),
};

/** Called each time the panel opens. Fills an empty element. */
exports.mount = async (node, { host, lang }) => {
  const words = texts[lang];
  const answers = (await host.storage.get("answers")) ?? [words.first, words.second];

  const list = document.createElement("ul");
  list.className = "answers";

  const input = Object.assign(document.createElement("input"), { placeholder: words.new, ariaLabel: words.new });
  const add = Object.assign(document.createElement("button"), { textContent: words.add });
  const form = document.createElement("form");
  form.append(input, add);
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    if (!input.value.trim()) return;
    answers.push(input.value.trim());
    input.value = "";
    change();
  });

  const style = document.createElement("style");
  style.textContent = `
    .answers { list-style: none; margin: 0 0 12px; padding: 0; }
    .answers li { display: flex; gap: 4px; }
    .answers button:first-child { flex: 1; border: 0; background: none; text-align: start; }
    .answers button:hover { background: var(--ov-hover); }
    .answers + form { display: flex; gap: 8px; }
    .answers + form input { flex: 1; min-width: 0; }
  `;
  node.append(style, list, form);
  draw();

  function draw() {
    list.replaceChildren(
      ...answers.map((answer, index) => {
        const use = Object.assign(document.createElement("button"), { textContent: answer });
        use.addEventListener("click", ({ detail }) => {
          if (detail > 1) return; // A double click inserts the answer only once.
          // Fails with an explanation if no dialog is open.
          host.composer.insert(answer).catch(({ message }) => host.notify("error", message));
        });
        const remove = Object.assign(document.createElement("button"), {
          className: "ov-tool fa fa-times",
          title: words.remove,
          ariaLabel: words.remove,
        });
        remove.addEventListener("click", () => {
          answers.splice(index, 1);
          change();
        });
        const row = document.createElement("li");
        row.append(use, remove);
        return row;
      }),
    );
  }

  function change() {
    draw();
    host.storage.set("answers", answers).catch(({ message }) => host.notify("error", message));
  }
};
