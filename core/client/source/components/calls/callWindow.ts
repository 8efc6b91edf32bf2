import { CMD } from "../../../modules/cmd/cmd.ts";
import type { CPanel, PanelLayout } from "../../../modules/ovtools/media/cPanel.ts";
import { MediaWindow } from "../../../modules/ovtools/media/mediaWindow.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";

/** The panel's layouts, for a page with room and for one without. */
export interface WindowLayouts {
  wide: PanelLayout;
  compact: PanelLayout;
}

interface CallWindowOptions {
  /** The partner's picture, and the own one in its corner. */
  pictures: readonly HTMLElement[];
  panel: CPanel;
  layouts: WindowLayouts;
}

/** Least width of the window; the page's width at which the layout changes, so far apart that it never flutters. */
const widths = { wide: 440, compact: 280, getsCompact: 480, getsWide: 520 };

/** The window in which the pictures of a private call are seen. Answers what its panel can do with it. */
export function openCallWindow({ pictures, panel, layouts }: CallWindowOptions, signal: AbortSignal) {
  let isCompact: boolean | undefined;
  const box = new MediaWindow({
    storageKey: "ovCallWindow",
    minWidth: widths.wide,
    onModeChange(mode, before) {
      panel.set({ collapsed: mode === "collapsed", maximized: mode === "full" });
      if (mode === "full" || before === "full") tellHost(CMD.ce_toggle_kiosk, mode === "full");
    },
  });

  const fitLayout = () => {
    const next = innerWidth < (isCompact ? widths.getsWide : widths.getsCompact);
    if (next === isCompact) return;
    isCompact = next;
    panel.setLayout(next ? layouts.compact : layouts.wide);
    box.setMinWidth(next ? widths.compact : widths.wide);
  };

  box.body.append(...pictures);
  panel.mount(box.footer);
  box.start();
  fitLayout();
  addEventListener("resize", fitLayout, { signal });
  signal.addEventListener("abort", () => {
    if (box.getMode() === "full") tellHost(CMD.ce_toggle_kiosk, false);
    panel.destroy();
    box.destroy();
  });
  return {
    fill: (isFilled: boolean) => void box.body.classList.toggle("fill", isFilled),
    maximize: (isFull: boolean) => box.maximize(isFull),
    collapse: (isCollapsed: boolean) => box.setMode(isCollapsed ? "collapsed" : "float"),
  };
}
