import "@vaadin/button";
import "@vaadin/checkbox";
import { html, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { type ChatBackground, type OvChatBackground, presetFolder } from "../../service/ovChatBackground.ts";
import type { WindowView } from "../../service/views.ts";
import { toolButton } from "../../ui/elements.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";
import { acceptedPictures, prepareCustomImage } from "./ownPicture.ts";

declare module "../../service/views.ts" {
  interface ViewParameters {
    ChatBackground: { dialog: string; backgrounds: OvChatBackground };
  }
}

const modes = { tile: "background.tile", center: "background.center", cover: "background.stretch" } as const;

/** The window to choose the background of a dialog. The conversation previews each choice before it is confirmed. */
export function createWindow(root: RootScope): WindowView<"ChatBackground"> {
  return {
    show(params) {
      if (params) void open(root, params.dialog, params.backgrounds);
    },
  };
}

async function open(root: RootScope, dialog: string, backgrounds: OvChatBackground): Promise<void> {
  const presets = await findPresets();
  let choice = backgrounds.getFor(dialog);
  let forAll = backgrounds.isFromDefault(dialog);
  /** Pending while the user's own picture is scaled down, which can take a while on a slow computer. */
  let preparing: Promise<void> | undefined;
  let isCancelled = false;
  const box = new PageWindow({ id: "ChatBackground", width: 480, leave: cancel });

  function choose(next: ChatBackground | null): void {
    choice = next;
    backgrounds.preview(next);
    draw();
  }

  function cancel(): void {
    isCancelled = true;
    box.close();
    // Another dialog may have been opened below the window.
    void backgrounds.apply(root.GetChatTypeID());
    root.$broadcast("focusToEnterChat");
  }

  async function confirm(): Promise<void> {
    box.close();
    root.$broadcast("focusToEnterChat");
    await preparing;
    const saved = backgrounds.commit(dialog, choice, forAll);
    saved.catch((failure: Error) => root.$broadcast("shortErrorMsg", [failure.message]));
  }

  async function loadOwnPicture(input: HTMLInputElement): Promise<void> {
    const [file] = input.files ?? [];
    input.value = "";
    if (!file) return;
    try {
      const src = await prepareCustomImage(file);
      if (!isCancelled) choose({ type: "custom", src, mode: "center" });
    } catch (failure) {
      root.$broadcast("ErrorMsg", ["client", (failure as Error).message]);
    }
  }

  function tile(preset: string | null): TemplateResult {
    const isChosen = preset === null ? choice === null : choice?.type === "preset" && choice.src === preset;
    const mode = choice?.type === "preset" ? choice.mode : "tile";
    const picture = preset && `background-image: url("${presetFolder}/${encodeURIComponent(preset)}.svg")`;
    return html`<button
      type="button"
      class="ov-background"
      style=${picture ?? ""}
      aria-pressed=${isChosen}
      aria-label=${preset ?? text("background.none")}
      @click=${() => choose(preset === null ? null : { type: "preset", src: preset, mode })}
    >
      ${preset === null ? text("background.none") : ""}
    </button>`;
  }

  function modeButton(mode: keyof typeof modes): TemplateResult {
    return html`<button
      type="button"
      aria-pressed=${(choice?.mode ?? "tile") === mode}
      ?disabled=${!choice}
      @click=${() => choice && choose({ ...choice, mode })}
    >
      ${text(modes[mode])}
    </button>`;
  }

  function draw(): void {
    box.draw({
      title: text("background.title"),
      tools: toolButton({ icon: "times", label: text("close"), run: cancel }),
      body: html`<div class="ov-backgrounds" id="bgPresetList">${[null, ...presets].map(tile)}</div>
        <div class="ov-form-row">
          <div class="ov-segments" id="bgMode" role="group" aria-label=${text("background.mode")}>
            ${(Object.keys(modes) as (keyof typeof modes)[]).map(modeButton)}
          </div>
          <label class="ov-file-button">
            ${text("background.ownFile")}
            <input
              type="file"
              id="bgUploader"
              accept=${acceptedPictures}
              @change=${({ currentTarget }: Event) => {
                preparing = loadOwnPicture(currentTarget as HTMLInputElement);
              }}
            />
          </label>
        </div>
        <vaadin-checkbox
          id="bgToAll"
          label=${text("background.forAll")}
          .checked=${forAll}
          @change=${({ currentTarget }: Event) => {
            forAll = (currentTarget as HTMLInputElement).checked;
          }}
        ></vaadin-checkbox>`,
      buttons: html`<vaadin-button @click=${cancel}>${text("close")}</vaadin-button>
        <vaadin-button theme="primary" autofocus @click=${confirm}>OK</vaadin-button>`,
    });
  }
  draw();
}

/**
 * Returns the names of the patterns that come with the client. If they can't be read, the user still has their own
 * pictures.
 */
async function findPresets(): Promise<string[]> {
  try {
    const files = await orvaneHost.invoke("get-chat-backgrounds");
    return files.flatMap((name) => /^(.*)\.svg$/i.exec(name)?.[1] ?? []).sort();
  } catch (failure) {
    console.warn(`The backgrounds can't be listed: ${(failure as Error).message}`);
    return [];
  }
}
