import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import { onWindowEvent } from "../../../source/ui/userActivity.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { thumbLimits } from "../ovRenderer/attachments.ts";
import { ovService } from "../ovService/ovServices.ts";
import { fetchThumbnail } from "./fileRequests.ts";

/** How far outside the visible area pictures begin to load. */
const margin = "600px 0px";

/** Loads the pictures of messages lazily, shortly before they scroll into view. */
export class OvLoadingImages {
  readonly #root: RootScope;
  /** One for each frame: the margin has no effect unless the element that scrolls is the observer's root. */
  readonly #observers = new WeakMap<Element, IntersectionObserver>();

  constructor(root: RootScope) {
    this.#root = root;
  }

  /** Observes the pictures of a new message. */
  watch(message: Element): void {
    const frame = message.closest(".ov-frame");
    if (!frame) return;
    for (const picture of message.querySelectorAll(".chatImage > img[hash]")) this.#observerOf(frame).observe(picture);
  }

  #observerOf(frame: Element): IntersectionObserver {
    const known = this.#observers.get(frame);
    if (known) return known;
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { isIntersecting, target } of entries) {
          if (!isIntersecting) continue;
          observer.unobserve(target);
          void this.loadThumbs(target as HTMLImageElement);
        }
      },
      { root: frame, rootMargin: margin },
    );
    this.#observers.set(frame, observer);
    return observer;
  }

  /** Loads a picture. Also used to retry one that failed. */
  async loadThumbs(picture: HTMLImageElement): Promise<void> {
    const link = picture.closest("a");
    const hash = picture.getAttribute("hash") ?? "";
    const name = ovService.extractFileName(picture.getAttribute("fileName") ?? "");
    const limits = thumbLimits();
    const answer = await fetchThumbnail(this.#root, hash, name, limits);
    if (!answer?.Exists) return this.#showFailure(picture, answer ? "picture.gone" : "picture.failed");
    if (link) {
      link.dataset.address = ovService.withoutSid(ovService.getFileDownloadUrl(hash, pictureName(name)));
      link.tabIndex = 0;
    }
    // After a retry, the text still says that the picture has failed.
    picture.alt = ovService.readableFileName(name);
    picture.removeAttribute("title");
    picture.classList.remove("noImageClick");
    picture.onclick = null;
    picture.onerror = () => this.#showFailure(picture, "picture.failed");
    if (answer.Body) picture.src = `data:image/jpeg;base64,${answer.Body}`;
    else if (Number(ovConst.ClientSettings.SysEventsShowImagesInChat))
      picture.src = ovService.withoutSid(ovService.getFileThumbUrl(hash, undefined, limits.xy));
  }

  #showFailure(picture: HTMLImageElement, why: "picture.gone" | "picture.failed"): void {
    picture.removeAttribute("src");
    picture.alt = text(why);
    // A small picture has no room for the text.
    picture.title = picture.alt;
    if (why === "picture.gone") return;
    picture.classList.add("noImageClick");
    picture.onclick = (event) => {
      event.preventDefault();
      event.stopPropagation();
      void this.loadThumbs(picture);
    };
  }
}

/** The link of the picture that the user is clicking, dragging or opening with a key. */
let usedLink: HTMLAnchorElement | null = null;

/**
 * Only this link has an `href`, because the browser shows the address of a link under the pointer over the edge of the
 * input.
 */
function setAddress({ target }: Event): void {
  usedLink?.removeAttribute("href");
  usedLink = (target as Element).closest?.("a[data-address]") ?? null;
  if (usedLink) usedLink.href = usedLink.dataset.address ?? "";
}
for (const type of ["pointerdown", "keydown", "click"] as const) onWindowEvent(type, setAddress);
// The browser follows a link after the event.
const removeAddress = () => setTimeout(() => usedLink?.removeAttribute("href"));
for (const type of ["pointerup", "pointercancel", "keydown", "click"] as const) onWindowEvent(type, removeAddress);

/**
 * Returns a name with the extension of a picture, so that the host opens it in its own picture window. Any other file
 * would open in the system's browser, which would then receive the session key.
 */
function pictureName(name: string): string {
  // The host takes this name for a missing picture, and would not open the picture window.
  const cleaned = name.replace(/^(?:nofile\.gif)+/i, "");
  return /\.(?:png|gif|jpe?g|bmp|psd)$/i.test(cleaned) ? cleaned : `${cleaned}.jpg`;
}
