import type { Browser } from "./browser.ts";

/** Pages, and the frames in them that come from elsewhere: to the browser each of these is a page of its own. */
const pages = new Map<string, Browser>();
let theme: "system" | "light" | "dark" = "system";

/** What `prefers-color-scheme` says in the windows. */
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
  // It may just have gone.
  pages
    .get(page)
    ?.send("Emulation.setEmulatedMedia", { features }, page)
    .catch(() => pages.delete(page));
}
