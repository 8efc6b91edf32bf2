/** Copying to the clipboard, the context menu of a list's selection, and reloading the window. */
import type { TemplateResult } from "lit";
import { askConfirmation, type MenuEntry, toast } from "../../../source/ui/overlays.ts";
import { text } from "../../../source/ui/texts.ts";
import { registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService extends PageToolMembers {}
}
type PageToolMembers = typeof pageToolMembers;

/** Copies a text and shows a confirmation, unless `message` is false. */
async function copyTextToClipboard(content: string, message?: string | false): Promise<void> {
  try {
    await navigator.clipboard.writeText(content);
  } catch (error) {
    // The browser refuses this while another window has the focus. The older method still works then.
    console.warn(`Could not copy text to clipboard: ${error}`);
    if (!copySelected(content)) {
      console.error("Fallback: could not copy text to clipboard");
      return;
    }
  }
  if (message !== false) toast(message ?? text("copied"));
}

function copySelected(text: string): boolean {
  const area = document.createElement("textarea");
  area.className = "__terminal-clipcopy";
  area.value = text;
  document.body.append(area);
  area.select();
  const copied = document.execCommand("copy");
  area.remove();
  return copied;
}

/** A list in which several items can be selected. */
interface SelectableList<T> {
  all(): readonly T[];
  selected(): readonly T[];
  select(items: readonly T[]): void;
}

/** Returns the menu entries that select all items, none, or the others. */
function ContextMenu<T>(list: SelectableList<T>): MenuEntry[] {
  const others = () => {
    const selected = new Set(list.selected());
    return list.all().filter((item) => !selected.has(item));
  };
  return [
    { label: text("selection.all"), icon: "check-square-o", run: () => list.select(list.all()) },
    { label: text("selection.none"), icon: "square-o", run: () => list.select([]) },
    { label: text("selection.invert"), icon: "exchange", run: () => list.select(others()) },
  ];
}

/**
 * Asks whether to reload the window. The reload starts with a short delay, so that the caller still gets the answer.
 */
async function reloadClientDialog(message?: string | TemplateResult): Promise<boolean> {
  const reload = await askConfirmation({
    message: message ?? text("window.askReload"),
    confirm: text("yes"),
    cancel: text("no"),
    danger: true,
  });
  if (reload) setTimeout(() => location.reload(), 50);
  return reload;
}

const pageToolMembers = { copyTextToClipboard, ContextMenu, reloadClientDialog };

registerOvServiceModule("pageTools", () => pageToolMembers);
