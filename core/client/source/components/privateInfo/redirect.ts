import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { onServerRefusal, sendReliably } from "../../service/reliableSend.ts";
import { emptyState, loadingState } from "../../ui/elements.ts";
import { LongList } from "../../ui/longList.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { nameWithoutMark, personPicture } from "../../ui/person.ts";
import { gridKeys } from "../../ui/rowKeys.ts";
import { findNamed, searchKey } from "../../ui/searchKey.ts";
import { text } from "../../ui/texts.ts";

interface Candidate {
  UIN: number;
  name: string;
}

const rowHeight = 40;

/** Lets the user hand the conversation with a partner over to a colleague. */
export function redirectPartner(root: RootScope, uin: number): void {
  let people: readonly Candidate[] | undefined;
  let isGuest = false;
  let filterText = "";
  const { enter, adown } = ovConst.keyCodes;
  const close = () => box.close();
  const box = new PageWindow({ id: "redirectWindow", width: 340, leave: close });
  const redirectTo = (person: Candidate | undefined) => {
    if (!person) return;
    close();
    sendReliably(root, () => root.SendCMDToServer([CMD.cs_redirect_private_talk, ovConst.SessionID, uin, person.UIN]));
    if (!isGuest) return;
    // The conversation with a web site visitor now belongs to the colleague. It comes back if the server refuses.
    root.$broadcast("removeDialogFromList", [uin]);
    onServerRefusal(root, () => void root.$broadcast("AddPrivate", [uin]));
  };
  const list = new LongList<Candidate>(
    rowHeight,
    (person) => html`<button type="button" class="ov-item ov-person-row" @click=${() => redirectTo(person)}>
      ${personPicture(person.UIN, person.name, undefined, "small")}
      <span class="ov-cut">${person.name} [${person.UIN}]</span>
    </button>`,
    ({ UIN }) => UIN,
  );
  list.element.addEventListener("keydown", gridKeys);
  const { element: field } = ovService.FilterFiled({
    id: "FilterRedirectUser",
    filter(typed) {
      filterText = typed;
      draw();
    },
    keyEvents: {
      // Enter only chooses a person if the user has searched for them, and never one of several. Part of a number or
      // of a word may mean a person who isn't available, so the user has to see who was found.
      [enter]: (isListed) => {
        const named = findNamed(list.items, filterText, ({ name }) => name);
        const [person, other] = isListed && !named.length ? list.items : named;
        if (filterText && !other) redirectTo(person);
      },
      [adown]: () => {
        list.element.querySelector("button")?.focus();
        return true;
      },
    },
  });
  const draw = () => {
    list.items = (people ?? []).filter(({ name, UIN }) => searchKey(`${name} ${UIN}`).includes(filterText));
    box.draw({
      // Named, because the user may open another dialog meanwhile.
      title: `${text("person.redirect")}: ${nameWithoutMark(root.getDisplayName(uin))}`,
      body: html`${field}
        <div class="ov-short-list">
          ${list.items.length ? list.element : people ? emptyState("search", text("contacts.notFound")) : loadingState()}
        </div>`,
      buttons: html`<vaadin-button @click=${close}>${text("cancel")}</vaadin-button>`,
    });
  };
  draw();
  root.SendCMDToServer([
    CMD.cs_get_users_for_redirect_dialog,
    ovConst.SessionID,
    uin,
    ({ Users, WebSupport }) => {
      people = Users.map(({ UIN, DisplayName, Nick }) => ({ UIN, name: DisplayName || Nick || String(UIN) }));
      isGuest = Boolean(WebSupport);
      draw();
    },
  ]);
}
