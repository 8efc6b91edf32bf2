import { CMD } from "../../../modules/cmd/cmd.ts";
import type { CPanel, PanelLayout } from "../../../modules/ovtools/media/cPanel.ts";
import { MediaWindow } from "../../../modules/ovtools/media/mediaWindow.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";

/** Layouts of the panel for a wide and for a narrow page. */
export interface WindowLayouts {
  wide: PanelLayout;
  compact: PanelLayout;
}

interface CallWindowOptions {
  /** The partner's picture, then the user's own, which is shown in the corner. */
  pictures: readonly HTMLElement[];
  panel: CPanel;
  layouts: WindowLayouts;
}

/**
 * In pixels: the minimum width of the window, and the page widths at which the layout changes. These differ, so that
 * the layout doesn't flicker between the two.
 */
const widths = { wide: 440, compact: 280, getsCompact: 480, getsWide: 520 };

/** Opens the window with the pictures of a private call. Returns the actions for its panel. */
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
