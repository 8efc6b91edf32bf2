import { html, render } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { TextNumber } from "../../../modules/ovtools/ovService/base/texts.ts";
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
    /** The server has told by which sums its lists of contacts are known. */
    contactSumsCame(): void;
  }
}

interface ToolOptions {
  name: "CommonContacts" | "PersonalContacts";
  /** Whose sum says whether the list has changed. */
  list: keyof typeof ovConst.contactsCaches;
  /** Number of the text that names it. */
  title: TextNumber;
  /** Under this name it is kept which groups are open. */
  storageName: string;
  /** Stands in place of an empty list. */
  nobody: TextKey;
  /** Asks the server for the list. */
  request(take: (records: ContactRecord[]) => void): void;
  openMenu?(node: ContactNode, place: MenuPlace): void;
  onlyOnline?(): boolean;
  /** Stands below the tree. */
  footer?(): Content;
}

interface ContactsTool {
  /** There from the first time that the tool is seen. */
  tree: ContactTree | undefined;
  load(records: ContactRecord[], state?: TreeState | "first"): void;
  /** The user's rights came, maybe with another login: draws the tool anew, if it is in view. */
  refresh(): void;
  /** The list on the server is another one since `request` was sent last. */
  changed(): void;
}

/** Longer than this, in milliseconds, nobody waits for a list before it is asked for again. */
const patience = 5000;

/** A tool of the right side that shows people in their groups, with a field to find them. */
export function contactsTool(root: RootScope, options: ToolOptions): ContactsTool {
  const { name, storageName, request } = options;
  const { enter, adown } = ovConst.keyCodes;
  let place: HTMLElement | undefined;
  let field: ReturnType<typeof ovService.FilterFiled>;
  let wanted = "";
  /** The list is on its way: it can be long, and a login shows the tool more than once. */
  let asked: { session: string; time: number } | undefined;
  /** Which groups are open was told to the tree, which has known it since. */
  let isRestored = false;
  /** What the server told last, with the names of the directory. */
  let newest: ContactRecord[] | undefined;
  let sum = 0;
  let doubt: ReturnType<typeof setTimeout> | undefined;

  const tool: ContactsTool = {
    tree: undefined,
    load(records, state) {
      const named = records.map((record) => withKnownName(root, record));
      const isFirst = !newest;
      newest = named;
      const take = () => {
        if (newest !== named) return;
        const nodes = ovService.convertDataToTree(named);
        sortContacts(nodes, Number(ovConst.ClientSettings.GeneralContactsSortStyle) !== 1);
        tool.tree?.load(nodes, isRestored ? undefined : state);
        isRestored ||= tool.tree !== undefined && state !== undefined;
      };
      if (isFirst) take();
      else whenPointerIdle(take);
    },
    refresh() {
      if (!place) return;
      if (!newest) return show(place);
      draw(place);
      // When a server is back, thousands return at once: only the sum tells whether the list is another one.
      clearTimeout(doubt);
      doubt = setTimeout(ask, patience);
    },
    changed() {
      asked = undefined;
      if (place) show(place);
    },
  };
  const rename = scheduleIdleDraw(() => newest && tool.load(newest));
  // After a login the list may be there before the new names.
  root.$on("setAllUsersInfo", (_event, [users]) => {
    if (!place || !newest) return;
    const names = new Map(users.map(({ UIN, DisplayName }) => [UIN, DisplayName]));
    const isRenamed = ({ UIN = -1, DisplayName }: ContactRecord) => (names.get(UIN) ?? DisplayName) !== DisplayName;
    if (newest.some(isRenamed)) rename();
  });
  root.$on("contactSumsCame", () => {
    const before = sum;
    sum = ovConst.contactsCaches[options.list];
    if (!doubt) return;
    if (sum && sum === before) settle();
    else ask();
  });

  function settle(): void {
    clearTimeout(doubt);
    doubt = undefined;
  }

  function show(element: HTMLElement): void {
    place = element;
    draw(element);
    const isAwaited = asked?.session === ovConst.SessionID && performance.now() - asked.time < patience;
    if (ovConst.SessionID && !isAwaited) ask();
  }

  function draw(element: HTMLElement): void {
    tool.tree ??= build();
    render(html`<div class="ov-panel">${field.element}${tool.tree.element}${options.footer?.()}</div>`, element);
  }

  function ask(): void {
    settle();
    asked = { session: ovConst.SessionID, time: performance.now() };
    const stored = root.Storage.COMMON.load("", "", storageName);
    request(async (list) => {
      asked = undefined;
      const state = await stored;
      tool.load(list, state ? (ovService.StringToObj(state) as TreeState) : "first");
    });
  }

  function build(): ContactTree {
    const tree = new ContactTree({
      ...options,
      id: `tree${name}`,
      label: ovService.Lang(options.title),
      stateOf: (uin) => root.$broadcast("getUserState", [uin]) ?? ovConst.states.offline,
      openPrivate(uin) {
        root.$broadcast("OpenPrivate", [uin]);
        field.clearFilter();
      },
      changeState: () => void root.Storage.COMMON.save("", "", storageName, JSON.stringify(tree.getState())),
      find: () => field.element.focus(),
      nobody() {
        if (!newest) return loadingState();
        return wanted ? emptyState("search", text("contacts.notFound")) : emptyState("users", text(options.nobody));
      },
    });
    field = ovService.FilterFiled({
      id: `treeContacts${name}`,
      filter: (found) => {
        wanted = found;
        tree.filter(found);
      },
      keyEvents: { [enter]: () => tree.openFirst(), [adown]: () => tree.focusRows() },
    });
    tree.refresh();
    return tree;
  }

  registerView(root, name, {
    show,
    hide() {
      place = undefined;
      // Who is looked for next is somebody else.
      field.clearFilter();
    },
  });
  return tool;
}
