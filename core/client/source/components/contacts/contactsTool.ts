import { html, render } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ContactNode, ContactRecord } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { registerView } from "../../service/views.ts";
import { type Content, emptyState, loadingState } from "../../ui/elements.ts";
import type { MenuPlace } from "../../ui/overlays.ts";
import { scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";
import { sortContacts, withKnownName } from "./contactLists.ts";
import { ContactTree, type TreeState } from "./contactTree.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The server has sent the checksums of its contact lists. */
    contactSumsCame(): void;
  }
}

interface ToolOptions {
  name: "CommonContacts" | "PersonalContacts";
  /** The list whose checksum shows whether it has changed. */
  list: keyof typeof ovConst.contactsCaches;
  title: TextKey;
  /** Storage key for the open groups. */
  storageName: string;
  /** Shown instead of an empty list. */
  emptyText: TextKey;
  /** Requests the list from the server. */
  request(onRecords: (records: ContactRecord[]) => void): void;
  openMenu?(node: ContactNode, place: MenuPlace): void;
  onlyOnline?(): boolean;
  /** Drawn below the tree. */
  footer?(): Content;
}

interface ContactsTool {
  /** Created when the tool is first shown. */
  tree: ContactTree | undefined;
  load(records: ContactRecord[], state?: TreeState | "first"): void;
  /** Called when the rights of the user are known, possibly after another login. Redraws the tool if it is visible. */
  refresh(): void;
  /** Called when the list on the server has changed since the last request. */
  changed(): void;
}

/** How long to wait for a list before it can be requested again, and for its checksum before the list is requested. */
const requestTimeoutMs = 5000;

/** A tool of the right side that shows people in their groups, with a search field. */
export function contactsTool(root: RootScope, options: ToolOptions): ContactsTool {
  const { name, storageName, request } = options;
  const { enter, adown } = ovConst.keyCodes;
  let panel: HTMLElement | undefined;
  let field: ReturnType<typeof ovService.FilterFiled>;
  let searchText = "";
  /** The pending request. The list can be long, and a login shows the tool more than once. */
  let pendingRequest: { session: string; time: number } | undefined;
  /** Whether the tree has got the stored open groups. It keeps track of them itself from then on. */
  let isRestored = false;
  /** The last list from the server, with the names of the user directory. */
  let latestRecords: ContactRecord[] | undefined;
  let checksum = 0;
  let checksumTimer: ReturnType<typeof setTimeout> | undefined;

  const tool: ContactsTool = {
    tree: undefined,
    load(records, state) {
      const named = records.map((record) => withKnownName(root, record));
      const isFirst = !latestRecords;
      latestRecords = named;
      const showRecords = () => {
        if (latestRecords !== named) return;
        const nodes = ovService.convertDataToTree(named);
        sortContacts(nodes, Number(ovConst.ClientSettings.GeneralContactsSortStyle) !== 1);
        tool.tree?.load(nodes, isRestored ? undefined : state);
        isRestored ||= tool.tree !== undefined && state !== undefined;
      };
      if (isFirst) showRecords();
      else whenPointerIdle(showRecords);
    },
    refresh() {
      if (!panel) return;
      if (!latestRecords) return show(panel);
      draw(panel);
      // When a server restarts, thousands of clients reconnect at once. The list is only requested if its checksum has
      // changed or doesn't arrive.
      clearTimeout(checksumTimer);
      checksumTimer = setTimeout(requestList, requestTimeoutMs);
    },
    changed() {
      pendingRequest = undefined;
      if (panel) show(panel);
    },
  };
  const rename = scheduleIdleDraw(() => latestRecords && tool.load(latestRecords));
  // After a login the list may arrive before the new names.
  root.$on("setAllUsersInfo", (_event, [users]) => {
    if (!panel || !latestRecords) return;
    const names = new Map(users.map(({ UIN, DisplayName }) => [UIN, DisplayName]));
    const isRenamed = ({ UIN = -1, DisplayName }: ContactRecord) => (names.get(UIN) ?? DisplayName) !== DisplayName;
    if (latestRecords.some(isRenamed)) rename();
  });
  root.$on("contactSumsCame", () => {
    const before = checksum;
    checksum = ovConst.contactsCaches[options.list];
    if (!checksumTimer) return;
    if (checksum && checksum === before) stopChecksumTimer();
    else requestList();
  });

  function stopChecksumTimer(): void {
    clearTimeout(checksumTimer);
    checksumTimer = undefined;
  }

  function show(element: HTMLElement): void {
    panel = element;
    draw(element);
    const isPending =
      pendingRequest?.session === ovConst.SessionID && performance.now() - pendingRequest.time < requestTimeoutMs;
    if (ovConst.SessionID && !isPending) requestList();
  }

  function draw(element: HTMLElement): void {
    tool.tree ??= build();
    render(html`<div class="ov-panel">${field.element}${tool.tree.element}${options.footer?.()}</div>`, element);
  }

  function requestList(): void {
    stopChecksumTimer();
    pendingRequest = { session: ovConst.SessionID, time: performance.now() };
    const stored = root.Storage.COMMON.load("", "", storageName);
    request(async (list) => {
      pendingRequest = undefined;
      const state = await stored;
      tool.load(list, state ? (ovService.StringToObj(state) as TreeState) : "first");
    });
  }

  function build(): ContactTree {
    const tree = new ContactTree({
      ...options,
      id: `tree${name}`,
      label: text(options.title),
      stateOf: (uin) => root.$broadcast("getUserState", [uin]) ?? ovConst.states.offline,
      openPrivate(uin) {
        root.$broadcast("OpenPrivate", [uin]);
        field.clearFilter();
      },
      changeState: () => void root.Storage.COMMON.save("", "", storageName, JSON.stringify(tree.getState())),
      find: () => field.element.focus(),
      emptyContent() {
        if (!latestRecords) return loadingState();
        return searchText
          ? emptyState("search", text("contacts.notFound"))
          : emptyState("users", text(options.emptyText));
      },
    });
    field = ovService.FilterFiled({
      id: `treeContacts${name}`,
      filter: (found) => {
        searchText = found;
        tree.filter(found);
      },
      keyEvents: { [enter]: (isListed) => tree.openFound(isListed), [adown]: () => tree.focusRows() },
    });
    tree.refresh();
    return tree;
  }

  registerView(root, name, {
    show,
    hide() {
      panel = undefined;
      // The next search is for someone else.
      field.clearFilter();
    },
  });
  return tool;
}
