import { html, render } from "lit";
import { personPicture } from "../../ui/person.ts";
import { icon } from "../../ui/pieces.ts";

interface CardButton {
  id: string;
  icon: string;
  label: string;
  kind: "accept" | "refuse";
  run(): void;
}

interface CardContent {
  id: string;
  uin: number;
  name: string;
  title: string;
  buttons: CardButton[];
}

/**
 * A call that rings, above everything. It comes by itself, so it takes no focus; but the next Tab leads to it, rather than
 * through the whole page. Not at once to a button: nobody answers a call by mistake.
 */
export function showCallCard({ id, uin, name, title, buttons }: CardContent, signal: AbortSignal): void {
  const card = document.createElement("div");
  card.id = id;
  card.className = "ov-call-card";
  card.role = "alertdialog";
  card.ariaLabel = title;
  render(
    html`${personPicture(uin, name, undefined, "large")}
      <div class="ov-call-card-text"><b class="ov-cut" title=${name}>${name}</b><span>${title}</span></div>
      <div class="ov-call-card-buttons">
        ${buttons.map(
          (
            button,
          ) => html`<button type="button" id=${button.id} class="ov-call-answer ${button.kind}" @click=${button.run}>
            ${icon(button.icon)}<span>${button.label}</span>
          </button>`,
        )}
      </div>`,
    card,
  );
  document.body.append(card);
  card.popover = "manual"; // over windows, too
  card.showPopover();
  card.tabIndex = -1;
  let before: Element | null | undefined;
  const lead = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.ctrlKey || event.shiftKey || before !== undefined) return;
    before = document.activeElement;
    event.preventDefault();
    event.stopImmediatePropagation();
    card.focus();
  };
  addEventListener("keydown", lead, { signal, capture: true });
  const close = () => {
    const hasFocus = card.contains(document.activeElement);
    card.remove();
    if (hasFocus && before instanceof HTMLElement) before.focus();
  };
  signal.addEventListener("abort", close, { once: true });
}
