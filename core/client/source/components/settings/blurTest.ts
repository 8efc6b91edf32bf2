import { html } from "lit";
import { type BlurStats, canBlur, MediaBlur } from "../../../modules/ovtools/media/mediaBlur.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";

/** The lowest frame rate for each verdict. */
const verdicts = [
  { minFps: 24, verdictText: "blurTest.good" },
  { minFps: 15, verdictText: "blurTest.slow" },
  { minFps: 0, verdictText: "blurTest.unstable" },
] as const;
const unsupported = "blurTest.unsupported";

/** Shows the user's camera with a blurred background, and how well this computer handles the blur. */
export function openBlurTest(signal: AbortSignal): void {
  if (!canBlur() || document.getElementById("blurTest")) return;
  const blur = new MediaBlur();
  const preview = Object.assign(document.createElement("video"), {
    className: "ov-blur-preview",
    muted: true,
    autoplay: true,
  });
  let strength = Number(ovConst.ClientSettings.BackgroundBlurStrength);
  let verdict = "";
  let camera: MediaStream | undefined;
  const box = new PageWindow({ id: "blurTest", width: 560, leave: close });

  function draw(): void {
    box.draw({
      title: text("settings.blurTest"),
      body: html`${preview}
        <label class="ov-setting">
          <span>${text("settings.blurStrength")}</span>
          <input type="range" min="0" max="100" step="5" .value=${String(strength)} @input=${change} />
          <output>${strength} %</output>
        </label>
        <p id="blurVerdict" aria-live="polite">${verdict}</p>`,
      buttons: html`<vaadin-button @click=${close}>${text("close")}</vaadin-button>`,
    });
  }

  /** Changes the preview only, not the setting. */
  function change({ target }: Event): void {
    strength = Number((target as HTMLInputElement).value);
    blur.setStrength(strength);
    draw();
  }

  function close(): void {
    signal.removeEventListener("abort", close);
    ended.abort();
    stop();
    box.close();
  }
  const ended = new AbortController();

  function stop(): void {
    blur.stop();
    for (const track of camera?.getTracks() ?? []) track.stop();
    preview.srcObject = null;
  }

  async function start(): Promise<void> {
    blur.setStrength(strength);
    blur.onStats = ({ fps }: BlurStats) => {
      verdict = text(verdicts.find(({ minFps }) => fps >= minFps)?.verdictText ?? unsupported);
      draw();
    };
    try {
      camera = await navigator.mediaDevices.getUserMedia({ video: true });
      const blurred = ended.signal.aborted ? undefined : await blur.wrap(camera);
      if (ended.signal.aborted) stop();
      else preview.srcObject = blurred ?? null;
    } catch (failure) {
      console.error(`[blur] test: ${failure}`);
      stop();
      verdict = text(unsupported);
      if (!ended.signal.aborted) draw();
    }
  }

  signal.addEventListener("abort", close);
  draw();
  void start();
}
