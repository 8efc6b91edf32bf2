import { html, render } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { TerminalEngine } from "../../../modules/ovtools/ovTerminal/engine.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { toolButton } from "../../ui/elements.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { shorten } from "../../ui/markup.ts";
import { text } from "../../ui/texts.ts";
import { type PageCommand, type TerminalView, terminalCommands } from "./commands.ts";

/** Limits the memory, as the terminal may log a whole day's traffic. */
const maxLines = 3000;
const drawIntervalMs = 50;
const maxLineLength = 20_000;

/** A console for troubleshooting. */
export function createView(root: RootScope): View<"Terminal"> {
  const output = document.createElement("div");
  const input = document.createElement("input");
  Object.assign(output, { className: "ov-terminal-lines", role: "log", ariaLabel: "Terminal", tabIndex: 0 });
  Object.assign(input, { id: "__terminal-input", ariaLabel: "Terminal", spellcheck: false, autocomplete: "off" });

  /** Lines for the next update. A busy server causes hundreds in a second, and each scroll lays out all lines. */
  let pendingLines: HTMLElement[] = [];
  function add(line: HTMLElement): void {
    pendingLines.push(line);
    if (pendingLines.length === 1) setTimeout(flushLines, drawIntervalMs);
  }

  function flushLines(): void {
    output.append(...pendingLines.slice(-maxLines));
    pendingLines = [];
    while (output.childElementCount > maxLines) output.firstElementChild?.remove();
    output.scrollTop = output.scrollHeight;
  }

  const view: TerminalView = {
    print(text) {
      const line = document.createElement("pre");
      line.textContent = shorten(text, maxLineLength);
      add(line);
    },
    clear() {
      pendingLines = [];
      output.replaceChildren();
    },
    wrap: (on) => void output.toggleAttribute("data-wrap", on),
    showList() {
      const table = document.createElement("div");
      const row = ([name, { args, help }]: [string, PageCommand]) => html`<tr>
        <td><b>${name}</b></td>
        <td>
          ${toolButton({ icon: "play", label: text("terminal.run"), run: () => (args ? insert(name) : run(name)) })}
          ${toolButton({ icon: "i-cursor", label: text("terminal.insert"), run: () => insert(name) })}
          ${toolButton({ icon: "question", label: text("terminal.help"), run: () => run(`help ${name}`) })}
        </td>
        <td>${ovService.Lang(help[0])}</td>
      </tr>`;
      render(html`<table>${Object.entries(commands).map(row)}</table>`, table);
      add(table);
    },
    showHelp(typed) {
      const name = typed.toLowerCase();
      const help = Object.hasOwn(commands, name) ? commands[name]?.help : undefined;
      if (!help) {
        view.print(name ? `${text("terminal.unknown")} ${name}` : text("terminal.useList"));
        return;
      }
      const [what, purpose, example] = help;
      view.print(`${name} — ${ovService.Lang(what)}`);
      if (purpose) view.print(`${text("terminal.purpose")} ${ovService.Lang(purpose)}`);
      if (example) view.print(`${text("terminal.example")} ${ovService.Lang(example)}`);
    },
  };
  const commands = terminalCommands(root, view);
  const engine = new TerminalEngine({
    commands,
    multiWordPrefixes: ["traffic", "hotkeys", "cache"],
    onUnknownCommand: (name) => view.print(`unknown command: ${name}`),
  });

  const prompt = () => `${shorten(ovConst.UserInfo.Nick, 40)} >> `;

  function run(line: string): void {
    if (!line.trim()) return;
    view.print(`${prompt()}${line.trim()}`);
    engine.runCommand(line);
  }

  function insert(name: string): void {
    input.value = `${name} `;
    input.focus();
  }

  // Moving the focus would remove a selection that the user wants to copy.
  output.addEventListener("click", () => getSelection()?.isCollapsed && input.focus());
  input.addEventListener("keydown", (event) => {
    if (event.key === "Enter") {
      const { value } = input;
      input.value = "";
      run(value);
    } else if (event.key === "ArrowUp" || event.key === "ArrowDown") {
      event.preventDefault();
      input.value = engine.recall(event.key === "ArrowUp") ?? input.value;
    }
  });

  return {
    show(container) {
      drawFramePage(container, {
        title: "Terminal",
        close: () => root.leavePage(),
        wide: true,
        body: html`<div class="ov-terminal">
          ${output}
          <label>${prompt()}${input}${toolButton({ icon: "list", label: "list", run: () => run("list") })}</label>
        </div>`,
      });
      input.focus();
    },
  };
}
