import { html, render } from "lit";
import { announce } from "../../ui/announce.ts";
import { icon } from "../../ui/elements.ts";
import { focusOnNextTab } from "../../ui/nextTab.ts";
import { personPicture } from "../../ui/person.ts";
import { keepOnTop } from "../../ui/topLayer.ts";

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
  /** Shown instead of the name. */
  heading?: string;
  buttons: CardButton[];
}

/**
 * Shows a card for a ringing call or another request that needs a quick answer. It stays above everything and doesn't
 * take the focus.
 */
export function showCallCard(
  { id, uin, name, title, heading = name, buttons }: CardContent,
  signal: AbortSignal,
): void {
  const card = document.createElement("div");
  card.id = id;
  card.className = "ov-call-card";
  card.role = "alertdialog";
  card.ariaLabel = title;
  render(
    html`${personPicture(uin, name, undefined, "large")}
      <div class="ov-call-card-text"><b class="ov-cut">${heading}</b><span>${title}</span></div>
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
  keepOnTop(card, signal);
  announce(title);
  focusOnNextTab(card, signal);
  signal.addEventListener("abort", () => card.remove(), { once: true });
}
