import { html } from "lit";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";

/** Asks which screen to share if there are several. Returns nothing if the user cancels. */
export async function pickScreen(): Promise<string | undefined> {
  const sources = await orvaneHost.invoke("get-desktop-sources", ["screen"]);
  if (sources.length < 2) return sources[0]?.id;
  return new Promise((resolve) => {
    const choose = (id?: string) => {
      box.close();
      resolve(id);
    };
    const box = new PageWindow({ id: "screenPicker", width: 420, leave: choose });
    box.draw({
      title: text("call.selectScreen"),
      body: html`<div class="ov-screens">
        ${sources.map(
          ({ id, name, thumbnailDataURL }) => html`<button type="button" @click=${() => choose(id)}>
            <img src=${thumbnailDataURL ?? ""} alt="" /><span class="ov-cut">${name || id}</span>
          </button>`,
        )}
      </div>`,
      buttons: html`<vaadin-button @click=${() => choose()}>${text("close")}</vaadin-button>`,
    });
  });
}

/**
 * Starts capturing a screen. Electron captures the one with this ID; a browser asks the user to choose. Returns nothing
 * if the user cancels or the capture fails.
 */
export async function captureScreen(id: string): Promise<MediaStream | undefined> {
  const rates = { minFrameRate: 5, maxFrameRate: 10 };
  const mandatory = { chromeMediaSource: "desktop", chromeMediaSourceId: id, minWidth: 160, minHeight: 120, ...rates };
  try {
    if (!navigator.userAgent.includes("Electron")) {
      // Without this hint the browser would offer its tabs first, but the client has only one page.
      const video = { displaySurface: "monitor", frameRate: { max: 10 } };
      return await navigator.mediaDevices.getDisplayMedia({ video });
    }
    return await navigator.mediaDevices.getUserMedia({ video: { mandatory } as MediaTrackConstraints });
  } catch (failure) {
    // Usually the user has cancelled the browser's dialog.
    console.warn(`Error getting screen stream: ${failure}`);
    return undefined;
  }
}
