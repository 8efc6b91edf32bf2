import type { Box, BoxAnswer, MenuRow } from "./contract.ts";

// Menus and message boxes that a desktop shell would draw outside the page. Here they are in a shadow root over it, so
// that its styles don't affect them. Fonts and colours match the client.
const look = `
  :host { all: initial; font: 14px/1.45 "Inter Common", "Inter Variable", "Inter", system-ui, sans-serif;
    --line: light-dark(oklch(0.905 0.008 262), oklch(0.4 0.015 262)); --blue: light-dark(oklch(0.54 0.17 262), oklch(0.56 0.15 262));
    --hover: light-dark(oklch(0.5 0.05 262 / 0.07), oklch(0.9 0.03 262 / 0.07)); }
  dialog { font: inherit; color: light-dark(oklch(0.24 0.02 262), oklch(0.94 0.006 262));
    background: light-dark(#fff, oklch(0.285 0.015 262)); border: 1px solid var(--line); border-radius: 14px;
    box-shadow: 0 8px 28px oklch(0.2 0.03 262 / 0.2); }
  dialog::backdrop { background: #0004; }
  .menu { margin: 0; padding: 5px; min-width: 180px; } .menu::backdrop { background: none; }
  .menu button { display: block; width: 100%; border: 0; font-weight: 400; text-align: start; }
  .menu button:focus { background: var(--hover); outline: none; }
  .box { padding: 20px; width: min(480px, 80vw); overflow-wrap: anywhere; } .box p { white-space: pre-line; margin: 0 0 12px; }
  .box footer { display: flex; gap: 8px; justify-content: end; margin-top: 20px; }
  h2 { font-size: 16px; font-weight: 600; margin: 0 0 12px; } hr { border: 0; border-top: 1px solid var(--line); margin: 5px; }
  button { font: inherit; font-weight: 500; color: inherit; border: 1px solid var(--line); border-radius: 8px; padding: 6px 14px;
    background: none; }
  button:hover { background: var(--hover); } button:disabled { opacity: .45; }
  .main { color: #fff; border-color: transparent; background: var(--blue); } .main:hover { background: var(--blue); filter: brightness(1.08); }
  button:focus-visible, textarea:focus { outline: 2px solid var(--blue); outline-offset: 1px; }
  textarea { font: inherit; color: inherit; width: 100%; box-sizing: border-box; padding: 8px 10px; border-radius: 8px;
    border: 1px solid var(--line); background: none; display: block; resize: none; field-sizing: content; }`;

/** Texts of the shell's own dialogs. A desktop would show them in the user's language. */
const translations: Record<string, Record<string, string>> = {
  uk: {
    "Path of the file": "Шлях до файлу",
    "Path of the folder": "Шлях до папки",
    "Save as": "Зберегти як",
    Save: "Зберегти",
    "There is such a file already. Replace it?": "Такий файл уже є. Замінити його?",
    Replace: "Замінити",
    Cancel: "Скасувати",
  },
  ru: {
    "Path of the file": "Путь к файлу",
    "Path of the folder": "Путь к папке",
    "Save as": "Сохранить как",
    Save: "Сохранить",
    "There is such a file already. Replace it?": "Такой файл уже есть. Заменить его?",
    Replace: "Заменить",
    Cancel: "Отмена",
  },
};
const translated = (text: string) => translations[document.documentElement.lang]?.[text] ?? text;

/** Returns the index of the chosen row, or -1. */
export async function showMenu(rows: MenuRow[], x: number, y: number): Promise<number> {
  const { dialog, closed } = open("menu", (dialog) => {
    for (const [index, { type, label, enabled, checked }] of rows.entries()) {
      if (type === "separator") dialog.append(document.createElement("hr"));
      else addButton(dialog, `${checked ? "✓ " : ""}${label.replace("&", "")}`, index).disabled = !enabled;
    }
  });
  const { width, height } = dialog.getBoundingClientRect();
  dialog.style.left = `${Math.max(0, Math.min(x, innerWidth - width))}px`;
  dialog.style.top = `${Math.max(0, Math.min(y, innerHeight - height))}px`;
  let isOutside = false;
  dialog.addEventListener("pointerdown", ({ target, button, clientX, clientY }) => {
    const { left, right, top, bottom } = dialog.getBoundingClientRect();
    isOutside = clientX < left || clientX > right || clientY < top || clientY > bottom;
    // A right click beside the menu closes it, so that another menu can open there.
    if (target === dialog && button) dialog.close();
  });
  dialog.addEventListener("click", ({ target, clientX, clientY }) => {
    if (target !== dialog) return;
    dialog.close();
    if (!isOutside) return;
    // The page handles this like a click beside its own menus: it may open the dialog or field at that position.
    const click = new MouseEvent("click", { bubbles: true, detail: 1, clientX, clientY });
    document.documentElement.dispatchEvent(click);
  });
  let isChoosing = false;
  dialog.addEventListener("keydown", (event) => {
    const { key, ctrlKey, altKey } = event;
    const isShortcut = (ctrlKey || altKey || /^F\d/.test(key)) && !/^(Control|Shift|Alt|Enter)/.test(key);
    // Typing or a shortcut such as Ctrl+V closes the menu, because the user is continuing a text: Space would activate
    // the first row, which may paste the clipboard into a message.
    if (isShortcut || (!isChoosing && key.length === 1)) {
      dialog.close();
      // The page's shortcuts work as they do without the menu.
      if (!document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", event))) event.preventDefault();
      return;
    }
    if (key !== "ArrowDown" && key !== "ArrowUp") return;
    isChoosing = true;
    const buttons = [...dialog.querySelectorAll<HTMLButtonElement>("button:enabled")];
    const focused = buttons.findIndex((button) => button.matches(":focus"));
    buttons.at((focused + (key === "ArrowDown" ? 1 : -1)) % buttons.length)?.focus();
  });
  return Number((await closed) || -1);
}

export async function showBox({ title, message, detail, buttons, input, ...ids }: Box): Promise<BoxAnswer> {
  // Wraps a long path: in a single line, the file's name would hide its folder.
  const field = document.createElement("textarea");
  const { closed } = open("box", (dialog) => {
    for (const [tag, text] of Object.entries({ h2: title || message, p: title ? message : "", div: detail })) {
      if (!text) continue;
      const part = tag === "div" ? "p" : tag;
      dialog.append(Object.assign(document.createElement(part), { textContent: translated(text) }));
    }
    const footer = document.createElement("footer");
    buttons.forEach((label, index) => {
      const button = addButton(footer, translated(label), index);
      button.classList.toggle("main", index === ids.defaultId);
      button.autofocus = index === ids.defaultId && input === undefined;
    });
    if (input !== undefined) {
      Object.assign(field, { value: input, autofocus: true, spellcheck: false });
      field.addEventListener("keydown", (event) => {
        if (event.key !== "Enter") return;
        // Enter would also press the button that gets the focus back, and open the dialog again.
        event.preventDefault();
        dialog.close(`${ids.defaultId}`);
      });
      dialog.append(field);
    }
    dialog.append(footer);
  });
  // Selects the name without folder and extension, so that typing replaces only the name.
  const [, folder = "", name = ""] = field.value.match(/^(.*[\\/])?(.+?)(?:\.[^.]*)?$/) ?? [];
  field.setSelectionRange(folder.length, folder.length + name.length);
  const choice = await closed;
  // A copied path may end with a line break.
  return { response: choice === "" ? ids.cancelId : Number(choice), input: field.value.replaceAll("\n", "") };
}

function open(kind: string, fill: (dialog: HTMLDialogElement) => void) {
  const host = document.createElement("orvane-box");
  const root = host.attachShadow({ mode: "open" });
  const dialog = document.createElement("dialog");
  const isDark = document.body.matches(".dark") || getComputedStyle(document.documentElement).colorScheme === "dark";
  dialog.className = kind;
  dialog.style.colorScheme = isDark ? "dark" : "light";
  // The page's shortcuts would act behind the dialog, and prevent Esc from closing it.
  dialog.addEventListener("keydown", (event) => event.stopPropagation());
  // Keeps the focus when the user clicks on text, or when the second click of a double click lands there.
  dialog.addEventListener(
    "mousedown",
    (event) => event.target instanceof HTMLTextAreaElement || event.preventDefault(),
  );
  fill(dialog);
  root.append(Object.assign(document.createElement("style"), { textContent: look }), dialog);
  document.documentElement.append(host);
  dialog.showModal();
  const closed = new Promise<string>((resolve) => {
    dialog.addEventListener("close", () => {
      host.remove();
      showCaret();
      resolve(dialog.returnValue);
    });
  });
  return { dialog, closed };
}

/**
 * Shows the caret again. The browser returns the focus to the field, but text that was selected in the dialog hides the
 * caret.
 */
function showCaret(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  field.blur();
  field.focus();
}

function addButton(parent: HTMLElement, label: string, index: number): HTMLButtonElement {
  const button = document.createElement("button");
  button.textContent = label;
  button.addEventListener("click", () => button.closest("dialog")?.close(`${index}`));
  parent.append(button);
  return button;
}
