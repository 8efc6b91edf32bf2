import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readDialogId } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { isDialogShown, isReadingNewest, isUserPresent } from "../../service/userAttention.ts";
import { registerView } from "../../service/views.ts";
import { scheduleDraw, scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";
import { openPersonMenu } from "../main/personMenu.ts";
import { canOpen, viewButtons } from "../openView.ts";
import { openBoardOnUpdate } from "./board.ts";
import { dialogKeys, neighbour } from "./dialogKeys.ts";
import { type DialogItem, DialogRows } from "./dialogRows.ts";
import type { DialogsTab } from "./events.ts";
import { subscribeToDialogs } from "./modelEvents.ts";
import { defaultSizes, readSizes, sizesSaver } from "./panelSizes.ts";
import { unreadBadges } from "./unreadBadges.ts";
import { type DialogLists, dialogLists, drawPanel, type PanelActions, type PanelState } from "./view.ts";

const tabChoiceDelayMs = 300;

/** The panel on the left: the conferences and private dialogs of the user, and the pages that they have a right to. */
export function dialogsController(root: RootScope): void {
  const rows = new DialogRows((id) => isReadingNewest(root, id.slice(1)));
  const sizes = defaultSizes();
  const saveSizes = sizesSaver(root, sizes);
  const badges = unreadBadges(root, rows);
  const state: PanelState = {
    mode: "split",
    tab: "channels",
    rows,
    sizes,
    room: { conf: 0, priv: 0 },
    pages: [],
    openPage: "",
    canFind: false,
    canCreate: false,
    canDrag: false,
    updateAvailable: false,
  };
  let container: HTMLElement | undefined;
  let lists: DialogLists | undefined;
  /** In tabs mode, the first list with unread messages is selected, unless the user has already chosen one. */
  let isTabChosen = false;
  let tabChoiceTimer: ReturnType<typeof setTimeout> | undefined;

  function updateRoom(): void {
    state.room = { conf: rows.conferences.length, priv: rows.privates.length };
    draw();
  }
  /** Deferred while the mouse moves, because a list that changes its length moves the other one. */
  const updateRoomWhenIdle = scheduleIdleDraw(updateRoom, 0);

  const draw = scheduleDraw(() => {
    const { conf, priv } = state.room;
    if (conf !== rows.conferences.length || priv !== rows.privates.length) {
      // The height of an empty list isn't limited: its first dialogs would all be drawn until then.
      if (conf && priv) updateRoomWhenIdle();
      else updateRoom();
    }
    if (container && lists) drawPanel(container, { state, actions, lists });
    badges.update();
  });

  registerView(root, "Dialogs", {
    show(element) {
      if (!container) void loadSizes();
      container = element;
      lists ??= dialogLists(root, rows, actions);
      const mode = ovConst.ClientSettings.DialogDisplayMode === "tabs" ? "tabs" : "split";
      if (mode !== state.mode) isTabChosen = false;
      state.mode = mode;
      state.updateAvailable = root.$broadcast("getUpdateAvailable") ?? false;
      const keys = root.hotKeyDispatcher;
      if (!keys.isRegistered("Dialogs")) keys.addPreset("Dialogs", dialogKeys(step), document);
      chooseTabSoon();
      draw();
    },
  });

  async function loadSizes(): Promise<void> {
    readSizes(sizes, await root.Storage.COMMON.load("", "", ovConst.storageOpts.DIALOGOPT));
    draw();
  }

  /** Selects a row and opens its dialog. */
  function open(item: DialogItem): void {
    mark(item, true);
    if ("UID" in item) root.$broadcast("OpenConf", [item.UID]);
    else root.$broadcast("OpenPrivate", [item.UIN]);
  }

  function mark({ id, Badge }: DialogItem, isChosen = id !== rows.selected): void {
    // The user may have scrolled up there.
    if (Badge && isChosen) root.$broadcast("showNewest", [id.slice(1)]);
    rows.select(id, isUserPresent());
    state.openPage = "";
    draw();
    reveal(id);
  }

  /** Scrolls a row into view after the lists are drawn. */
  function reveal(id: string): void {
    queueMicrotask(() => {
      lists?.conferences.reveal(id);
      lists?.privates.reveal(id);
    });
  }

  function step(forward: boolean): void {
    const order: DialogItem[] = [];
    const isShown = (group: "conf" | "priv", tab: DialogsTab) =>
      state.mode === "tabs" ? state.tab === tab : sizes.open[group];
    if (isShown("conf", "channels")) order.push(...rows.conferences);
    if (isShown("priv", "privates")) order.push(...rows.privates);
    const from = order.find(({ id }) => id === rows.selected);
    const next = neighbour(order, from, forward);
    if (next) open(next);
  }

  const actions: PanelActions = {
    open,
    openMenu({ UIN, Name }, menuPlace) {
      const close = () => void root.$broadcast("removeDialogFromList", [UIN]);
      openPersonMenu({ uin: UIN, name: Name, inDialog: true }, menuPlace, {
        last: [{ label: text("dialogs.close"), icon: "sign-out", run: close }],
      });
    },
    isSeen: ({ UIN }) => isDialogShown(root, `UIN-${UIN}`),
    doubleClick({ UIN }) {
      // Many users double-click everything, even a dialog that is already open. If that closed it, the next dialog
      // would get their text.
      if (ovConst.ClientSettings.GeneralDoubleClickPagesClose) root.$broadcast("removeDialogFromList", [UIN, true]);
    },
    openPage(frame) {
      rows.selected = "";
      state.openPage = frame;
      root.$broadcast("setChatViewAndTools", [{ frame }]);
      draw();
    },
    toggle(group) {
      sizes.open[group] = !sizes.open[group];
      saveSizes();
      draw();
    },
    showTab(tab) {
      isTabChosen = true;
      state.tab = tab;
      draw();
    },
    resize(height, room) {
      if (!(room > 0)) return;
      sizes.confRatio = Math.min(Math.max(height / room, 0), 1);
      saveSizes();
      draw();
    },
    findConference: () => void root.$broadcast("showConfManager"),
    createConference() {
      unselect();
      state.canDrag = true;
      root.$broadcast("setChatViewAndTools", [{ frame: "CreateConf" }]);
    },
    update: () => void root.$broadcast("startUpdateFromChat"),
  };

  function unselect(): void {
    rows.selected = "";
    state.openPage = "";
    draw();
  }

  /** Shows the list with dialogs of this type. */
  function focus(group: "conf" | "priv"): void {
    if (state.mode === "tabs") actions.showTab(group === "conf" ? "channels" : "privates");
    else if (!sizes.open[group]) actions.toggle(group);
  }

  function defaultTab(): DialogsTab {
    const { conf, priv } = rows.unread();
    return !conf && priv ? "privates" : "channels";
  }

  function chooseTabSoon(): void {
    clearTimeout(tabChoiceTimer);
    if (isTabChosen || state.mode !== "tabs" || !(rows.conferences.length || rows.privates.length)) return;
    tabChoiceTimer = setTimeout(() => {
      if (!isTabChosen) actions.showTab(defaultTab());
    }, tabChoiceDelayMs);
  }

  root.$on("selectDialog", (_event, [id, reopen]) => {
    const dialog = readDialogId(id);
    if (!dialog) {
      const page = state.pages.find(({ frame }) => frame === id.split("-")[0]);
      if (!page) return;
      sizes.open.tool = true;
      return actions.openPage(page.frame);
    }
    focus(dialog.type === "UIN" ? "priv" : "conf");
    const item = rows.find(`d${dialog.type}-${dialog.id}`);
    if (!item) return;
    // The window and the conversation view also report dialogs that are already open. Those are only selected.
    if (isDialogShown(root, `${dialog.type}-${dialog.id}`) && !reopen) mark(item);
    else open(item);
  });
  root.userActions.openUserPrivate = (uin) => {
    if (!ovService.IM(uin)) root.$broadcast("OpenPrivate", [uin]);
  };
  root.$on("unselectAllDialogs", unselect);
  root.$on("setActiveTab", (_event, [tab]) => state.mode === "tabs" && actions.showTab(tab));
  root.$on("getDefaultDialogTab", defaultTab);
  root.$on("getChannelsList", () => [...rows.conferences]);
  root.$on("getFirstDialog", () => rows.privates[0]?.UIN ?? 0);
  root.$on("isConfOpen", (_event, [id, take]) => take(rows.conferences.some((item) => item.id === id)));
  root.$on("disableContactsDD", () => {
    state.canDrag = false;
    draw();
  });
  root.$on("updateAvailabilityChanged", (_event, [{ available }]) => {
    state.updateAvailable = available;
    draw();
  });
  root.registerRightsCheck("setRightsDialogs", () => {
    state.pages = viewButtons(root, "dialogs").filter(({ isAllowed }) => isAllowed);
    state.canFind = canOpen(root, "ConfManager");
    state.canCreate = canOpen(root, "CreateConf");
    draw();
  });

  openBoardOnUpdate(root, () => state.pages.some(({ frame }) => frame === "BBS"));
  subscribeToDialogs(root, rows, {
    open,
    changed() {
      chooseTabSoon();
      draw();
    },
    checkBadges: badges.checkBadges,
  });
}
