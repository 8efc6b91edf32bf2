import { html, render } from "lit";
import { type Content, icon } from "../../ui/elements.ts";
import { text } from "../../ui/texts.ts";

/** The parts of the conversation from top to bottom. Each draws itself, and any change redraws them all. */
interface Pane {
  head: Content;
  above: Content;
  messages: Content;
  below: Content;
  /** The name of the person who is typing. */
  typist: string;
  loading: Content;
  composer: Content;
  isOpen: boolean;
}

export function drawPane(host: HTMLElement, pane: Pane): void {
  const { head, above, messages, below, typist, loading, composer, isOpen } = pane;
  render(
    html`<div class="ov-conversation">
      ${head} ${above} ${messages} ${below}
      <div id="inputWrapper" ?hidden=${!isOpen}><div>
        <div class="ov-status-row">
          <span id="framePrivateTypingTextNotify" class="ov-cut" aria-live="polite">
            ${typist && html`${icon("pencil")} ${typist} ${text("person.typing")}`}
          </span>
          ${loading}
        </div>
        ${composer}
      </div></div>
    </div>`,
    host,
  );
}
