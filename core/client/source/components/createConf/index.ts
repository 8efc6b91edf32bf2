import { html, nothing, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { draggedDialog, readDialogId } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ForwardTargets } from "../../service/ovDialogsList/records.ts";
import { PersistedRecord } from "../../service/persistedText.ts";
import type { View } from "../../service/views.ts";
import { emptyState, icon, toolButton } from "../../ui/elements.ts";
import { selectField, textField } from "../../ui/fields.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { personItem } from "../../ui/person.ts";
import { canBeRead } from "../../ui/searchKey.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";
import { type FoundUser, userSearch } from "../search/findUsers.ts";
import { makeConference } from "./makeConference.ts";

interface Member {
  UIN: number;
  name: string;
  email?: string;
}

const { STANDARD, PASSWORD, HIDDEN } = CMD.confType;
const kinds = [
  [STANDARD, "conf.regular"],
  [PASSWORD, "conf.withPassword"],
  [HIDDEN, "conf.hidden"],
] as const;
/** A conference whose creation was requested. */
interface CreationRequest {
  form: Partial<typeof empty>;
  members: Member[];
  /** The user's conferences that already had this name. */
  namesakes?: number[];
}

const searchDelayMs = 400;
const maxFound = 15;
const empty = { name: "", topic: "", password: "", kind: STANDARD as number };

/** The page that creates a conference with its type, name, topic and first members. */
export function createView(root: RootScope): View<"CreateConf"> {
  const search = userSearch(root, maxFound);
  let container: HTMLElement | undefined;
  /** The request that was not answered yet, without the password. */
  const requested = new PersistedRecord<CreationRequest>(root, "CreateConf");
  let form = { ...empty };
  let members: Member[] = [];
  let searchText = "";
  let foundFor = "";
  let found: FoundUser[] | undefined;
  let current = 0;
  let listedAt = 0;
  /** Names confirmed with Enter before their results, which then add the only person of that name. */
  const entered = new Set<string>();
  let searchTimer: ReturnType<typeof setTimeout> | undefined;

  /** Clears the form, but keeps the type of conference, since the next one often has the same. */
  function clear(): void {
    form = { ...form, name: "", topic: "" };
    members = [];
    requested.forget();
    entered.clear();
    clearSearch();
  }

  function conferencesNamed(name = ""): number[] {
    const uids: number[] = [];
    const take = ({ confs }: ForwardTargets) => {
      for (const { UID, Name } of confs) if (Name.trim() === name.trim()) uids.push(UID);
    };
    root.$broadcast("getForwardTargets", [take]);
    return uids;
  }

  /**
   * Looks for the requested conference in the user's list. The response may have been lost with the connection or by a
   * restart.
   */
  function checkCreated(): void {
    if (!requested.value) return;
    const { form: asked, namesakes = [] } = requested.value;
    if (conferencesNamed(asked.name).every((uid) => namesakes.includes(uid))) return;
    // The user has already begun to fill in the next one.
    if (form.name !== asked.name) requested.forget();
    else if (container?.hidden === false) leave();
    else clear();
  }
  // Deferred: if there is a response, it opens the conference right after this event, and the dialog behind this page
  // never becomes visible.
  root.$on("addNewConfData", () => queueMicrotask(checkCreated));

  async function resume(): Promise<void> {
    await requested.load();
    checkCreated();
    const asked = requested.value;
    if (!asked || form.name || members.length) return;
    form = { ...empty, ...asked.form };
    members = asked.members;
    draw();
  }

  function leave(): void {
    clear();
    root.$broadcast("setChatViewAndTools", [{}]);
  }

  function find(text: string): void {
    searchText = text;
    clearTimeout(searchTimer);
    const asked = text.trim();
    // An empty result for another text says nothing about this one.
    if (!asked || !found?.length) {
      found = undefined;
      draw();
    }
    const onFound = (users: FoundUser[]) => {
      listedAt = performance.now();
      list(asked, users);
    };
    if (asked) searchTimer = setTimeout(() => search(asked, onFound), searchDelayMs);
  }

  function list(asked: string, users: FoundUser[], marked = 0): void {
    if (searchText.trim() !== asked) return;
    found = users;
    foundFor = asked;
    current = marked;
    draw();
  }

  /** Adds the only person of the name. The user may go on with the next name meanwhile. */
  function enterName(name: string): void {
    if (!name) return;
    clearTimeout(searchTimer);
    entered.add(name);
    // With `search`, the next search would drop this result.
    const findUsers = userSearch(root, maxFound, () => true);
    findUsers(name, (users, named) => {
      if (!entered.delete(name)) return;
      // Added at once, as the user may be about to click "Create". The rows wait, so that none moves under the click.
      if (!named) reportNotSelected(name);
      else {
        add(toMember(named));
        if (searchText.trim() === name) clearSearch();
      }
      // Of several people none is marked, so that another Enter doesn't add the first.
      whenPointerIdle(() => (named ? draw() : list(name, users, users.length > 1 ? -1 : 0)));
    });
  }

  const reportNotSelected = (name: string) => toast(text("people.notSelected", name), "error");

  function clearSearch(): void {
    clearTimeout(searchTimer);
    searchText = "";
    found = undefined;
  }

  function add(member: Member): void {
    // The built-in robot can't be a member, and each person can be added only once.
    if (member.UIN === ovConst.VerlaUIN || members.some(({ UIN }) => UIN === member.UIN)) return;
    members = [...members, member];
  }

  function addFound(user: FoundUser | undefined): void {
    if (!user) return;
    clearSearch();
    add(toMember(user));
    draw();
  }

  /** Lets the user go on typing after they have added a member with the mouse. */
  function focusField(field: "crtConfName" | "crtSearchField"): void {
    container?.querySelector<HTMLElement>(`#${field} input`)?.focus();
  }

  /** Returns the person that was dragged here from the list of dialogs. */
  function droppedPerson({ dataTransfer }: DragEvent): Member | undefined {
    const dialog = readDialogId(dataTransfer?.getData(draggedDialog));
    return dialog?.type === "UIN"
      ? { UIN: Number(dialog.id), name: root.getDisplayName(Number(dialog.id)) }
      : undefined;
  }

  function searchKeys(event: KeyboardEvent): void {
    const count = found?.length ?? 0;
    const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (by && count) {
      current = by < 0 && current < 1 ? count - 1 : (current + by) % count;
      // The user has seen the list, however short the time.
      listedAt = 0;
    } else if (event.key === "Enter") {
      // The visible results may belong to an earlier text, or several may have appeared just now.
      const isListed = foundFor === searchText.trim() && (canBeRead(listedAt) || Number(found?.length) < 2);
      if (found && isListed) addFound(found[current]);
      else enterName(searchText.trim());
      // The next name replaces this one.
      (event.target as HTMLInputElement).select();
    } else if (event.key === "Escape" && searchText) clearSearch();
    else return;
    event.preventDefault();
    event.stopPropagation();
    draw();
    container?.querySelector("#findList [aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }

  async function create(): Promise<void> {
    const { name, topic, kind } = form;
    // A password that was typed for another type isn't sent.
    const password = kind === PASSWORD ? form.password : "";
    const isSafe = kind !== PASSWORD || password !== "";
    if (!name.trim() || !isSafe) {
      await askConfirmation({ message: text(isSafe ? "conf.noTopic" : "conf.noPassword"), confirm: text("ok") });
      return;
    }
    // The first row found looks selected, but only people who were added become members.
    for (const name of new Set([...entered, searchText.trim()])) if (name) reportNotSelected(name);
    entered.clear();
    const make = () => {
      requested.keepAtOnce({ form: { name, topic, kind }, members, namesakes: conferencesNamed(name) });
      makeConference(root, { name, topic, password, kind, uins: members.map(({ UIN }) => UIN) }, clear);
    };
    if (requested.value?.form.name !== name) return make();
    // On a slow connection the earlier request may still succeed. The response to a later command shows that the server
    // has handled it.
    const { lockInterface, SessionID } = ovConst;
    root.SendCMDToServer([lockInterface, CMD.cs_get_channels_list, SessionID, () => void (requested.value && make())]);
  }

  function draw(): void {
    if (container?.hidden !== false) return;
    const field = (name: "name" | "topic" | "password", id: string, label: TextKey) =>
      textField({
        id,
        label: text(label),
        value: form[name],
        secret: name === "password",
        change(value) {
          form[name] = value;
        },
      });
    drawFramePage(container, {
      title: text("conf.new"),
      close: leave,
      body: html`<section class="ov-card ov-card-form">
          ${selectField({
            id: "crtConfType",
            label: text("conf.new"),
            choices: kinds.map(([kind, label]) => ({ value: String(kind), label: text(label) })),
            value: String(form.kind),
            choose(value) {
              form.kind = Number(value);
              draw();
            },
          })}
          ${field("name", "crtConfName", "name")}
          ${form.kind === PASSWORD ? field("password", "crtConfPass", "conf.password") : nothing}
          ${field("topic", "crtConfTopic", "conf.topic")}
        </section>
        <section
          class="ov-card ov-card-form"
          @dragover=${(event: DragEvent) => event.dataTransfer?.types.includes(draggedDialog) && event.preventDefault()}
          @drop=${(event: DragEvent) => {
            const person = droppedPerson(event);
            if (!person) return;
            event.preventDefault();
            add(person);
            draw();
            focusField(form.name ? "crtSearchField" : "crtConfName");
          }}
        >
          <h3>${text("conf.members")}</h3>
          ${textField({
            id: "crtSearchField",
            label: text("people.search"),
            value: searchText,
            change: find,
            key: searchKeys,
          })}
          ${found ? html`<div id="findList" class="ov-found">${found.length ? found.map(foundRow) : text("people.noMatch")}</div>` : nothing}
          <div id="crtConfUsersList">
            ${members.length ? members.map(memberRow) : emptyState("user-plus", text("members.empty"))}
          </div>
        </section>
        <div class="ov-page-buttons">
          <button type="button" class="ov-plain" @click=${leave}>${text("cancel")}</button>
          <button type="button" id="crtConfCreate" class="ov-primary" @click=${() => void create()}>${text("create")}</button>
        </div>`,
    });
  }

  function foundRow(user: FoundUser, index: number): TemplateResult {
    const { UIN, DISPLAYNAME, STATE, EMAIL } = user;
    const choose = () => {
      addFound(user);
      focusField("crtSearchField");
    };
    return html`<button type="button" class="ov-item" aria-selected=${index === current} @click=${choose}>
      ${personItem({ UIN, name: DISPLAYNAME, state: STATE, line: about(UIN, EMAIL) })}${icon("plus")}
    </button>`;
  }

  function memberRow({ UIN, name, email }: Member): TemplateResult {
    const remove = () => {
      members = members.filter((member) => member.UIN !== UIN);
      draw();
    };
    return html`<div class="ov-item" @dblclick=${({ target }: Event) => (target as Element).closest("button") || remove()}>
      ${personItem({ UIN, name, line: about(UIN, email) })}
      ${toolButton({ icon: "trash-o", label: text("delete"), run: remove })}
    </div>`;
  }

  return {
    show(element) {
      container = element;
      void resume();
      draw();
      element.querySelector<HTMLElement>("#crtConfName input")?.focus();
    },
    hide: () => void root.$broadcast("disableContactsDD"),
  };
}

const toMember = ({ UIN, DISPLAYNAME, EMAIL }: FoundUser): Member => ({ UIN, name: DISPLAYNAME, email: EMAIL });
const about = (uin: number, email = "") => `${email ? `${email} ` : ""}(UIN: ${uin})`;
