import "@vaadin/button";
import { html, render, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { Incoming } from "../../service/directFiles/ovDirectReceive.ts";
import type { View } from "../../service/views.ts";
import { type Content, emptyState, icon } from "../../ui/elements.ts";
import { scheduleDraw, scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";
import { transferRow } from "../../ui/transferRow.ts";

const readableName = (path: string): string => ovService.readableFileName(path);

/** Longer lists are shortened. */
const maxShownFiles = 200;

/** Files that others offer directly from their computers, and their transfers. */
export function createView(root: RootScope): View<"ReceiveFiles"> {
  const { directReceive } = root;
  let element: HTMLElement | undefined;
  const draw = scheduleDraw(() => element && render(panel(), element));
  // Delayed while the pointer moves: a withdrawn offer must not shift another one under the pointer of a user who is
  // about to accept.
  root.$on("directReceiveChanged", scheduleIdleDraw(draw, 0));

  function panel(): TemplateResult {
    const { list } = directReceive;
    return html`<div class="ov-panel ov-offers" @click=${draw}>
      ${list.length ? list.map(card) : emptyState("exchange", text("direct.nobody"))}
    </div>`;
  }

  function card(offer: Incoming): Content {
    const { uin, name, files, size, folder, isAccepted } = offer;
    return html`<section class="ov-offer">
      <b class="ov-cut">${name}</b>
      <small>${text("direct.offer", files.length, ovService.formatFileSize(size))}</small>
      <ul>
        ${files
          .slice(0, maxShownFiles)
          .map(
            (file) =>
              html`<li><span class="ov-cut">${readableName(file.path)}</span><small>${ovService.formatFileSize(file.size)}</small></li>`,
          )}
        ${files.length > maxShownFiles ? html`<li>${text("files.more", files.length - maxShownFiles)}</li>` : ""}
      </ul>
      <button
        type="button"
        class="ov-offer-folder"
        title=${text("files.changeFolder")}
        ?disabled=${isAccepted}
        @click=${() => directReceive.chooseFolder(uin)}
      >
        ${icon("folder-open-o")}<span class="ov-cut"><bdi>${folder}</bdi></span>
      </button>
      ${isAccepted ? moving(offer) : answers(offer)}
    </section>`;
  }

  function answers(offer: Incoming): Content {
    return html`<div class="ov-offer-answers">
      <vaadin-button theme="primary" @click=${() => accept(offer)}>${text("files.accept")}</vaadin-button>
      <vaadin-button @click=${() => directReceive.refuse(offer.uin)}>${text("cancel")}</vaadin-button>
    </div>`;
  }

  /**
   * Accepts the offer and opens the dialog, which shows how the transfer ends. If the offer has been replaced
   * meanwhile, it stays here to be read again.
   */
  function accept(offer: Incoming): void {
    if (directReceive.accept(offer)) root.$broadcast("OpenPrivate", [offer.uin]);
  }

  function moving({ uin, progress: { percent, done, size } }: Incoming): Content {
    return transferRow({
      title: "",
      note: size && `${done} / ${size}`,
      percent,
      button: { icon: "times", label: text("cancel"), run: () => directReceive.refuse(uin) },
    });
  }

  return {
    show(container) {
      element = container;
      draw();
    },
    hide() {
      element = undefined;
    },
  };
}
