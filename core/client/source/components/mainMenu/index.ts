import { html, render, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { menuActions } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { FrameName, View } from "../../service/views.ts";
import { icon } from "../../ui/elements.ts";
import { focusOnNextTab } from "../../ui/nextTab.ts";
import { text } from "../../ui/texts.ts";
import { viewButtons } from "../openView.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Asks the server for a newer client, unless a request is in flight. */
    checkUpdate(): void;
  }
}

interface Entry {
  id: string;
  icon: string;
  label: string;
  isAllowed: boolean;
  /** Whether this view is the one shown. */
  isOpen?: boolean;
  run(button: Element): void;
}

const { QAllowAccountsManager, QAllowCloseProgram } = CMD.RS;

/** The menu of views, with logout and quit. It replaces the list of dialogs. */
export function createView(root: RootScope): View<"MainMenu"> {
  let container: HTMLElement | undefined;
  let shown = new AbortController();
  const draw = () => container?.hidden === false && render(menu(), container);

  const open = (frame: FrameName) => {
    const params = frame === "UserProfile" ? { params: ovConst.UserInfo.UIN } : {};
    root.$broadcast("setChatViewAndTools", [{ frame, ...params } as { frame: "Settings" }]);
  };

  function pages(): Entry[] {
    const shown = root.visibleFrame();
    return viewButtons(root, "menu").map(({ frame, ...button }) => ({
      ...button,
      id: `menu${frame}`,
      isOpen: frame === shown,
      run: () => open(frame),
    }));
  }

  const added = (): Entry[] =>
    menuActions.offered(undefined).map((action) => ({
      id: action.id,
      icon: action.icon,
      label: action.label(undefined),
      isAllowed: !action.isDisabled?.(undefined),
      run: (button) => action.run?.(undefined, button),
    }));

  function exitEntries(): Entry[] {
    const mayChange = ovService.checkRights(QAllowAccountsManager);
    const quit: Entry = {
      id: "menuQuit",
      icon: "power-off",
      label: text("exit"),
      isAllowed: ovService.checkRights(QAllowCloseProgram),
      run: () => void root.$broadcast("quitFromProgram"),
    };
    if (!mayChange) return [quit];
    const logOut = () => void root.$broadcast("logoutUser");
    return [
      { id: "menuLogOut", icon: "user-circle-o", label: text("login.changeUser"), isAllowed: true, run: logOut },
      quit,
    ];
  }

  const menu = (): TemplateResult => html`<nav class="ov-main-menu" aria-label=${text("menu")}>
    ${[...pages(), ...added()].map(button)}
    <span class="ov-main-menu-space"></span>
    ${exitEntries().map(button)}
  </nav>`;

  menuActions.addEventListener("change", draw);
  root.registerRightsCheck("setRightsMainMenu", draw);
  // Another view may have opened.
  root.$on("pluginClient.contextDirty", draw);

  return {
    show(element) {
      container = element;
      shown = new AbortController();
      draw();
      // The focus is in the conversation, and the next Tab moves it to the menu.
      const nav = container.querySelector("nav");
      if (nav) focusOnNextTab(nav, shown.signal);
      const close = () => void root.$broadcast("showHideMenu", [false]);
      root.hotKeyDispatcher.addPreset(
        "MAIN_MENU",
        [{ key: ovConst.keyCodes.esc, func: close, lockPrev: true }],
        document,
      );
      root.$broadcast("checkUpdate");
      root.$broadcast("focusToEnterChat");
    },
    hide() {
      shown.abort();
      root.hotKeyDispatcher.removePreset("MAIN_MENU");
      root.$broadcast("focusToEnterChat");
    },
  };
}

function button({ id, icon: sign, label, isAllowed, isOpen = false, run }: Entry): TemplateResult {
  return html`<button
    type="button"
    id=${id}
    class="ov-item"
    aria-current=${isOpen ? "page" : "false"}
    ?disabled=${!isAllowed}
    @click=${({ currentTarget }: Event) => run(currentTarget as Element)}
  >
    ${icon(`${sign} fa-fw`)}<span class="ov-cut">${label}</span>
  </button>`;
}
