import type { Browser } from "./browser.ts";

/** Browsers by session: one for each page and for each frame from another host, which the browser treats as a page. */
const pages = new Map<string, Browser>();
let theme: "system" | "light" | "dark" = "system";

/** Controls `prefers-color-scheme` in all windows. */
export const nativeTheme = {
  get themeSource() {
    return theme;
  },
  set themeSource(source) {
    theme = source;
    for (const page of pages.keys()) tell(page);
  },
};

export async function followTheme(browser: Browser, page: string): Promise<void> {
  const add = (session: string): void => {
    pages.set(session, browser);
    tell(session);
  };
  add(page);
  browser.onEvent(page, "Target.attachedToTarget", ({ sessionId }) => add(sessionId));
  browser.onEvent(page, "Target.detachedFromTarget", ({ sessionId }) => pages.delete(sessionId));
  const filter = [{ type: "iframe" }];
  await browser.send(
    "Target.setAutoAttach",
    { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter },
    page,
  );
}

function tell(page: string): void {
  const features = [{ name: "prefers-color-scheme", value: theme === "system" ? "" : theme }];
  // The page may just have closed.
  pages
    .get(page)
    ?.send("Emulation.setEmulatedMedia", { features }, page)
    .catch(() => pages.delete(page));
}
