// Preload script of the window that shows one image. The page around it has no script of its own.
import { ipcRenderer } from "electron";
import type { PictureControl, ShownPicture } from "./client/modules/cmd/channelRecords.ts";

const [minScale, maxScale, zoomFactor] = [0.2, 20, 1.2];

const control = (what: PictureControl): void => ipcRenderer.send("previewCtrl", what);

addEventListener("DOMContentLoaded", () => {
  for (const what of ["min", "max", "close"] as const) {
    document.getElementById(what)?.addEventListener("click", () => control(what));
  }
});
addEventListener("keydown", ({ key }) => key === "Escape" && control("close"));
// Without this, a dropped file would replace the image.
for (const event of ["dragenter", "dragover", "drop"]) addEventListener(event, (event) => event.preventDefault());

ipcRenderer.on("previewImg", (_event, { name, url, excuse, content }: ShownPicture) => {
  const area = document.querySelector("main") as HTMLElement;
  const picture = new Image();
  let scale = 1;

  function show(next: number): void {
    scale = next;
    picture.width = picture.naturalWidth * scale;
    area.scrollLeft = (area.scrollWidth - area.clientWidth) / 2;
    area.scrollTop = (area.scrollHeight - area.clientHeight) / 2;
  }

  document.title = name;
  (document.getElementById("name") as HTMLElement).textContent = name;
  picture.alt = name;
  picture.addEventListener("load", () => {
    const { naturalWidth, naturalHeight } = picture;
    show(Math.min(1, area.clientWidth / naturalWidth, area.clientHeight / naturalHeight));
    const zoom = (event: WheelEvent): void => {
      event.preventDefault();
      const next = Math.min(maxScale, Math.max(minScale, event.deltaY < 0 ? scale * zoomFactor : scale / zoomFactor));
      if (next !== scale) show(next);
    };
    area.addEventListener("wheel", zoom, { passive: false });
  });
  picture.addEventListener("error", () => area.replaceChildren(excuse));
  picture.src = content ? URL.createObjectURL(new Blob([content as BlobPart])) : url;
  area.replaceChildren(picture);
});
