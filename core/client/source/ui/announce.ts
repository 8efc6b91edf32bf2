/** Long enough to be read out, however many there are. */
const keptTime = 10_000;
const mostKept = 20;

let spoken: HTMLElement | undefined;

/** Has a screen reader say the text once it is done with what it says. Nothing of it is seen. */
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
  // A screen reader must know the region before something is added to it.
  setTimeout(() => {
    region.append(line);
    if (region.childElementCount > mostKept) region.firstElementChild?.remove();
  }, 100);
  setTimeout(() => line.remove(), keptTime);
}
