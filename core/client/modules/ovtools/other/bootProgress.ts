/**
 * The progress label shown while the page starts. It is part of the page's HTML and stays until the first screen
 * replaces it, so that the window is never empty while the page waits for the host.
 */
declare global {
  /** Set by a script in index.html. Null after the start. */
  var ovLoader: { label: HTMLElement; indicator: HTMLElement; progress: number } | null;
}

/** The steps of the start, in order. */
const steps = ["units", "texts", "login", "servers", "settings"] as const;

export function bootReached(step: (typeof steps)[number]): void {
  const { ovLoader } = globalThis;
  if (!ovLoader) return;
  const progress = Math.floor(((steps.indexOf(step) + 1) * 100) / (steps.length + 1));
  ovLoader.progress = progress;
  ovLoader.indicator.textContent = `Loading\u00a0${progress}%`;
  ovLoader.indicator.style.setProperty("--progress", `${progress}%`);
}

/** Shows an error when a script of the page can't be loaded. Returns a function that removes it. */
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
