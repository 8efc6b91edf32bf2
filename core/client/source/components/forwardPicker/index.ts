import "@vaadin/button";
import "@vaadin/text-field";
import { html, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { joinLines } from "../../service/outbox/drafts.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { WindowView } from "../../service/views.ts";
import { delayedLoadingState, emptyState, icon, toolButton } from "../../ui/elements.ts";
import { LongList } from "../../ui/longList.ts";
import { toast } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { conferencePicture, personPicture } from "../../ui/person.ts";
import { canBeRead, fitsName, searchKey } from "../../ui/searchKey.ts";
import { text } from "../../ui/texts.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";
import { userSearch } from "../search/findUsers.ts";
import { mayForward, ownDialogs, type Target, targetsAmong } from "./targets.ts";

interface ForwardRequest {
  /** The dialog of the message: "UIN-12" or "UID-3". */
  dialog: string;
  index: number;
  /** Its draft for the dialog becomes part of the comment. */
  outbox: Outbox;
}

declare module "../../service/views.ts" {
  interface ViewParameters {
    ForwardPicker: ForwardRequest;
  }
}

const maxTargets = 10;
const maxFound = 15;
const searchDelayMs = 400;
const rowHeight = 44;

/**
 * Key of the draft that stores the comment until the message is sent, even if the window or the client is closed. Each
 * message has its own, so that a comment can't go to people for whom it wasn't written.
 */
const commentDraftKey = ({ dialog, index }: ForwardRequest) => `${dialog}-forward-${index}`;

/** The window to choose where a message is forwarded to. */
export function createWindow(root: RootScope): WindowView<"ForwardPicker"> {
  const search = document.createElement("vaadin-text-field");
  const comment = document.createElement("textarea");
  const list = new LongList<Target>(rowHeight, row, ({ id }) => id);
  const chosen = new Map<string, Target>();
  let request: ForwardRequest | undefined;
  let dialog: PageWindow | undefined;
  let active = 0;
  let searchedText = "";
  /** The search text whose results are listed. Keys don't select results of another text. */
  let listedText = "";
  let listedAt = 0;
  /** The person meant by Enter before the user can have read the results. */
  let meant: Target | undefined;
  /** Names confirmed with Enter before their results, which then select the only person of that name. */
  const entered = new Set<string>();
  /** Entered names that selected no person. Shown to the user, who could otherwise forward to fewer people unnoticed. */
  const missed = new Set<string>();
  let searchTimer: ReturnType<typeof setTimeout> | undefined;
  const isSearching = () => listedText !== searchedText;

  function fill(targets: readonly Target[], named?: Target): void {
    listedText = searchedText;
    listedAt = performance.now();
    meant = named;
    // An entered person stays the active row, so that another Enter doesn't select the next one.
    show(targets, named && chosen.get(named.id));
  }

  /** Selected targets stay visible during another search. The keys go on at `next`. */
  function show(targets: readonly Target[], next = targets.find(({ id }) => !chosen.has(id))): void {
    list.items = [...chosen.values(), ...targets.filter(({ id }) => !chosen.has(id))];
    const index = list.items.findIndex(({ id }) => id === next?.id);
    active = Math.max(index, 0);
    list.element.scrollTop = 0;
    draw();
  }

  function find(): void {
    const wanted = search.value.trim();
    if (wanted === searchedText) return;
    searchedText = wanted;
    const isFound = ({ isConference, name }: Target) => isConference && searchKey(name).includes(searchKey(wanted));
    const own = ownDialogs(root).filter((target) => !wanted || isFound(target));
    if (!wanted || !mayForward.toPeople()) {
      fill(own);
      return;
    }
    draw();
    const forwarded = request;
    // With one `userSearch` for all, the next search would drop the result for an entered name.
    const findUsers = userSearch(root, maxFound, () => true);
    findUsers(wanted, (users, named) => {
      if (request !== forwarded) return;
      const people = targetsAmong(users);
      const person = people.find(({ number }) => number === named?.UIN);
      const selectEntered = () => entered.delete(wanted) && enterName(wanted, person);
      // Selected at once, as the user may be about to click "Forward". The rows wait, so that none moves under a click.
      selectEntered();
      whenPointerIdle(() => {
        if (request !== forwarded) return;
        // Enter may have been pressed since.
        selectEntered();
        if (wanted === searchedText) fill([...own, ...people], person);
        else if (person && chosen.has(person.id)) show(list.items, list.items[active]);
      });
    });
  }
  search.addEventListener("input", () => {
    clearTimeout(searchTimer);
    searchTimer = setTimeout(find, searchDelayMs);
  });

  comment.addEventListener("input", () => request?.outbox.drafts.setText(commentDraftKey(request), comment.value));

  search.addEventListener("keydown", (event) => {
    if (event.key === "Enter" && !event.ctrlKey) {
      // The visible results may belong to an earlier text.
      const isListed = listedText === search.value.trim();
      find();
      const target = list.items[active];
      // Pressed as soon as the results appear, or again, Enter doesn't select the first of several.
      const isAgain = missed.has(listedText) && !target?.isConference;
      const isUnclear = (isAgain || !canBeRead(listedAt)) && active < list.items.length - 1;
      if (isSearching()) entered.add(searchedText);
      else if (isListed && listedText && isUnclear) enterName(listedText, meant);
      else if (isListed && listedText && target && !chosen.has(target.id)) toggle(target);
      // The next name replaces this one.
      (search.inputElement as HTMLInputElement).select();
    }
    if (event.key !== "ArrowDown") return;
    event.preventDefault();
    find();
    list.element.focus();
  });

  /** Selects the only person of an entered name. If there is none, the user is told. */
  function enterName(name: string, named: Target | undefined): void {
    missed.add(name);
    if (named) select(named);
    draw();
  }

  function select(target: Target): void {
    if (!chosen.has(target.id) && chosen.size === maxTargets) return;
    chosen.set(target.id, target);
    // The user has entered a number, or completed a name that several people have.
    for (const name of missed) if (name === String(target.number) || fitsName(target.name, name)) missed.delete(name);
  }

  /** Called when the user chooses one of the listed targets. */
  function toggle(target: Target | undefined): void {
    if (!target) return;
    missed.delete(listedText);
    if (!chosen.delete(target.id)) select(target);
    draw();
  }

  function send(): void {
    const targets = [...chosen.values()];
    const [first] = targets;
    if (!request || !first) return;
    if (!ovConst.LoggedIn) {
      toast(text("forward.noConnection"), "error");
      return;
    }
    // The results for these names haven't arrived yet.
    for (const name of entered) toast(text("people.notSelected", name), "error");
    forward(request, targets, comment.value.trim());
    close();
    if (targets.length === 1) root.$broadcast(first.isConference ? "OpenConf" : "OpenPrivate", [first.number]);
  }

  function forward(request: ForwardRequest, targets: readonly Target[], written: string): void {
    const { dialog, index, outbox } = request;
    const { drafts } = outbox;
    drafts.setText(commentDraftKey(request), "");
    // The draft of the dialog is sent as part of the comment, unless the user has replaced it there.
    const draft = drafts.text(dialog);
    if (draft && written.includes(draft.trim())) drafts.removeText(dialog, draft);
    const dialogs = targets.map(({ id }) => id);
    outbox.forward(dialog, index, dialogs, written, () => {
      if (targets.length > 1) toast(ovService.myReplace(text("forward.done"), [targets.length], "%d"));
    });
  }

  function close(): void {
    clearTimeout(searchTimer);
    if (!dialog) return;
    dialog.close();
    dialog = undefined;
    request = undefined;
    root.$broadcast("focusToEnterChat");
  }

  function press(event: KeyboardEvent): void {
    const next = list.step(event.key, active);
    const isChoice = event.key === " " || (event.key === "Enter" && !event.ctrlKey);
    if (next === undefined && !isChoice) return;
    event.preventDefault();
    if (search.value.trim() !== listedText) return;
    active = next ?? active;
    if (isChoice) toggle(list.items[active]);
    else list.reveal(active);
  }

  list.element.id = "fwdList";
  list.element.role = "listbox";
  list.element.ariaMultiSelectable = "true";
  list.element.addEventListener("keydown", press);
  comment.id = "fwdComment";
  search.id = "fwdSearch";

  function row(target: Target, index: number): TemplateResult {
    const { id, isConference, number, name, kind } = target;
    const { PASSWORD, HIDDEN } = CMD.confType;
    const sign = isConference && { [PASSWORD]: "key", [HIDDEN]: "eye-slash" }[kind];
    return html`<div
      class="ov-choice"
      role="option"
      id="fwd-${id}"
      aria-selected=${chosen.has(id)}
      aria-disabled=${chosen.size === maxTargets && !chosen.has(id)}
      ?data-active=${index === active}
      @click=${() => {
        active = index;
        toggle(target);
      }}
    >
      ${icon(chosen.has(id) ? "check-square" : "square-o")}
      ${isConference ? conferencePicture(number) : personPicture(number, name, kind, "small")}
      <span class="ov-cut">${name}</span>${sign ? icon(sign) : ""}
      ${isConference || !number ? "" : html`<span class="ov-item-time">${number}</span>`}
    </div>`;
  }

  function draw(): void {
    search.placeholder = text("forward.placeholder");
    search.accessibleName = search.placeholder;
    list.element.ariaLabel = text("forward.title");
    comment.placeholder = text("forward.comment");
    list.draw();
    dialog?.draw({
      title: text("forward.title"),
      tools: toolButton({ icon: "times", label: text("close"), run: close }),
      body: html`<div
        class="ov-forward"
        @keydown=${(event: KeyboardEvent) => event.key === "Enter" && event.ctrlKey && !entered.has(searchedText) && send()}
      >
        ${search} ${list.items.length ? list.element : isSearching() ? delayedLoadingState() : emptyState("search", text("people.noMatch"))} ${comment}
      </div>`,
      buttons: html`<span id="fwdMissed" class="ov-space ov-cut" role="status">${missed.size ? text("people.notSelected", [...missed].join(", ")) : ""}</span>
      <vaadin-button theme="primary" ?disabled=${!chosen.size} @click=${send}>
        ${text("message.forward")}${chosen.size > 1 ? ` (${chosen.size})` : ""}
      </vaadin-button>`,
    });
  }

  async function open(wanted: ForwardRequest): Promise<void> {
    const { drafts } = wanted.outbox;
    close();
    request = wanted;
    await drafts.whenLoaded(commentDraftKey(wanted));
    if (request !== wanted) return;
    searchedText = "";
    entered.clear();
    missed.clear();
    search.value = "";
    chosen.clear();
    const [written, draft] = [drafts.text(commentDraftKey(wanted)), drafts.text(wanted.dialog)];
    comment.value = written.includes(draft) ? written : joinLines(written, draft);
    dialog = new PageWindow({ id: "ForwardPicker", width: 420, leave: close });
    fill(ownDialogs(root));
  }

  return {
    show: (wanted) => wanted && void open(wanted),
  };
}
