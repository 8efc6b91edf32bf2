/** Long enough for a screen reader to get through a full queue. */
const lineDurationMs = 10_000;
const maxLines = 20;

let spoken: HTMLElement | undefined;

/** Has a screen reader say the text when it has finished the current one. Nothing is visible. */
export function announce(text: string): void {
  if (!spoken) {
    spoken = document.createElement("div");
    spoken.id = "announcements";
    spoken.className = "ov-hidden";
    spoken.role = "log";
    document.body.append(spoken);
  }
  const line = document.createElement("p");
  line.textContent = text;
  const region = spoken;
  // A screen reader only announces what is added to a region that it already knows.
  setTimeout(() => {
    region.append(line);
    if (region.childElementCount > maxLines) region.firstElementChild?.remove();
  }, 100);
  setTimeout(() => line.remove(), lineDurationMs);
}
