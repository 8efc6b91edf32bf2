import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { thumbLimits } from "../ovRenderer/attachments.ts";
import { ovService } from "../ovService/ovServices.ts";
import { fetchThumbnail } from "./fileRequests.ts";

/** Pictures are asked for when they are this near to the view. */
const margin = "600px 0px";

/** Fills the pictures of messages as soon as somebody is about to see them. */
export class OvLoadingImages {
  readonly #root: RootScope;
  readonly #observer = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        this.#observer.unobserve(target);
        void this.loadThumbs(target as HTMLImageElement);
      }
    },
    { rootMargin: margin },
  );

  constructor(root: RootScope) {
    this.#root = root;
  }

  /** Takes the pictures in a new message. */
  watch(message: Element): void {
    for (const picture of message.querySelectorAll(".chatImage > img[hash]")) this.#observer.observe(picture);
  }

  /** Loads a picture, also one that could not be loaded before. */
  async loadThumbs(picture: HTMLImageElement): Promise<void> {
    const link = picture.closest("a");
    const hash = picture.getAttribute("hash") ?? "";
    const name = ovService.extractFileName(picture.getAttribute("fileName") ?? "");
    const limits = thumbLimits();
    const answer = await fetchThumbnail(this.#root, hash, name, limits);
    if (!answer?.Exists) return this.#excuse(picture, answer ? "picture.gone" : "picture.failed");
    if (link) link.href = ovService.withoutSid(ovService.getFileDownloadUrl(hash, pictureName(name)));
    picture.classList.remove("noImageClick");
    picture.onclick = null;
    picture.onerror = () => this.#excuse(picture, "picture.failed");
    if (answer.Body) picture.src = `data:image/jpeg;base64,${answer.Body}`;
    else if (Number(ovConst.ClientSettings.SysEventsShowImagesInChat))
      picture.src = ovService.withoutSid(ovService.getFileThumbUrl(hash, undefined, limits.xy));
  }

  #excuse(picture: HTMLImageElement, why: "picture.gone" | "picture.failed"): void {
    picture.removeAttribute("src");
    picture.alt = text(why);
    if (why === "picture.gone") return;
    picture.classList.add("noImageClick");
    picture.onclick = (event) => {
      event.preventDefault();
      event.stopPropagation();
      void this.loadThumbs(picture);
    };
  }
}

/**
 * A name by which the host shows it in the window for pictures. By any other it would open in the system's browser, and
 * take the key of the session there.
 */
function pictureName(name: string): string {
  // That one stands for a picture that the server doesn't have.
  const own = name.replace(/^(?:nofile\.gif)+/i, "");
  return /\.(?:png|gif|jpe?g|bmp|psd)$/i.test(own) ? own : `${own}.jpg`;
}
