/**
 * The loading label. It is part of the page's own markup, shows how far the start is, and stays until the first screen
 * takes its place: a start that waits for the host never leaves an empty window.
 */
declare global {
  /** Set by the page's first script; null once the start is over. */
  var ovLoader: { label: HTMLElement; indicator: HTMLElement; progress: number } | null;
}

/** What the start goes through, in this order. */
const steps = ["units", "texts", "login", "servers", "settings"] as const;

export function bootReached(step: (typeof steps)[number]): void {
  const { ovLoader } = globalThis;
  if (!ovLoader) return;
  const progress = Math.floor(((steps.indexOf(step) + 1) * 100) / (steps.length + 1));
  ovLoader.progress = progress;
  ovLoader.indicator.textContent = `Loading\u00a0${progress}%`;
  ovLoader.indicator.style.setProperty("--progress", `${progress}%`);
}

/** A script of the page is missing; the failure names it. Answers the way to take the message back. */
export function bootFailed(failure: unknown): () => void {
  const line = document.createElement("p");
  line.className = "ov-boot-error";
  line.role = "alert";
  line.textContent = (failure as Error).message;
  document.body.append(line);
  return () => line.remove();
}

export function bootFinished(): void {
  globalThis.ovLoader?.label.remove();
  globalThis.ovLoader = null;
}
