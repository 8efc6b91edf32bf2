import { html, render, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ConferenceMember } from "../../service/ovDialogsList/records.ts";
import type { View } from "../../service/views.ts";
import { drawSoon } from "../../ui/drawSoon.ts";
import { LongList } from "../../ui/longList.ts";
import { isWebVisitor, nameWithoutMark, personPicture } from "../../ui/person.ts";
import { emptyState, icon, toolButton } from "../../ui/pieces.ts";
import { text } from "../../ui/texts.ts";
import { openPersonMenu } from "../main/personMenu.ts";

const rowHeight = 40;
const { offline } = ovConst.states;

/** Who is in the open conference. */
export function createView(root: RootScope): View<"ConfUserList"> {
  let place: HTMLElement | undefined;
  let field: HTMLElement | undefined;
  let members: readonly ConferenceMember[] = [];
  let uid = 0;
  let wanted = "";
  /** Where the keys stand in the list. */
  let active = 0;

  const list = new LongList<ConferenceMember>(rowHeight, row, ({ UIN }) => UIN);
  list.element.role = "listbox";
  list.element.ariaLabel = ovService.Lang(703);
  list.element.addEventListener("keydown", (event) => {
    const member = list.items[active];
    const next = list.step(event.key, active);
    if (next !== undefined) {
      active = next;
      list.reveal(next);
    } else if (event.key === "Enter" && member) {
      talkTo(member);
    } else if ((event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey)) && member) {
      openMenu(member, list.element.querySelector("[data-active]") ?? list.element);
    } else {
      return;
    }
    event.preventDefault();
  });

  const stateOf = (uin: number) => root.$broadcast("getUserState", [uin]) ?? offline;
  const talkTo = ({ UIN }: ConferenceMember) => {
    if (!ovService.IM(UIN)) root.$broadcast("OpenPrivate", [UIN]);
  };
  const openMenu = ({ UIN, DisplayName }: ConferenceMember, at: Element) => {
    if (UIN !== ovConst.VerlaUIN && !ovService.IM(UIN)) openPersonMenu({ uin: UIN, name: DisplayName }, at);
  };

  function load(): void {
    uid = Number(root.GetChatID());
    root.$broadcast("getConfUsersList", [
      uid,
      (found) => {
        members = found;
        draw();
      },
    ]);
  }

  /** Those who are there come first. */
  function sorted(): ConferenceMember[] {
    const isPresent = new Map(members.map(({ UIN }) => [UIN, stateOf(UIN) !== offline]));
    const onlyPresent = Boolean(Number(ovConst.ClientSettings.GeneralOnlyOnlineInCommonContacts));
    return members
      .filter(({ UIN, DisplayName }) => {
        return (!onlyPresent || isPresent.get(UIN)) && DisplayName.toLowerCase().includes(wanted);
      })
      .sort((a, b) => {
        const byPresence = Number(isPresent.get(b.UIN)) - Number(isPresent.get(a.UIN));
        return byPresence || ovService.sortAB(a.DisplayName.toLowerCase(), b.DisplayName.toLowerCase());
      });
  }

  const draw = drawSoon(() => {
    if (place?.hidden !== false) return;
    const online = members.filter(({ UIN }) => stateOf(UIN) !== offline).length;
    const away = Math.max((root.$broadcast("getUserConfCount", [uid]) ?? 0) - online, 0);
    const mayLeave = ovService.checkRights(CMD.RS.QAllowExitTextConfs);
    list.items = sorted();
    render(
      html`<div class="ov-panel">
        <div class="ov-form-row ov-members-head">
          <span>
            ${ovService.Lang(703)} (${icon("circle statusOnline")} ${online} / ${icon("circle-o")} ${away})
          </span>
          ${toolButton({
            id: "leaveConference",
            icon: "sign-out",
            label: ovService.Lang(28),
            hidden: !mayLeave,
            run: () => void root.$broadcast("leaveConf", [uid]),
          })}
        </div>
        ${field}${list.items.length || !wanted ? list.element : emptyState("search", text("contacts.notFound"))}
      </div>`,
      place,
    );
  });

  function row(member: ConferenceMember, index: number): TemplateResult {
    const { UIN, DisplayName } = member;
    const state = stateOf(UIN);
    return html`<div
      id="member-${UIN}"
      class="ov-item ov-person-row"
      role="option"
      aria-selected=${index === active}
      ?data-active=${index === active}
      ?data-absent=${state === offline}
      @click=${() => talkTo(member)}
      @contextmenu=${(event: Event) => {
        event.preventDefault();
        openMenu(member, event.currentTarget as Element);
      }}
    >
      ${personPicture(UIN, nameWithoutMark(DisplayName), state, "small")}
      <span class="ov-cut">${isWebVisitor(DisplayName) ? html`<b>W</b>&nbsp;` : ""}${nameWithoutMark(DisplayName)}</span>
    </div>`;
  }

  root.$on("addUserToConf", (_event, [news]) => {
    const uins = new Set(news.map(({ UIN }) => UIN));
    members = [...members.filter(({ UIN }) => !uins.has(UIN)), ...news];
    draw();
  });
  root.$on("removeUserFromConf", (_event, [uin]) => {
    members = members.filter(({ UIN }) => UIN !== Number(uin));
    draw();
  });
  root.$on("allUsersOnlineStatusesChanged", draw);
  root.$on("confUpdateUserInfo", (_event, [user]) => {
    members = members.map((member) =>
      member.UIN === user.UIN ? ({ ...member, ...user } as ConferenceMember) : member,
    );
    draw();
  });
  root.registerRightsCheck("setRightsConfUserList", draw);

  return {
    show(element) {
      place = element;
      field ??= ovService.FilterFiled({
        id: "filterConfUserList",
        filter(typed) {
          wanted = typed;
          active = 0;
          draw();
        },
        noClearBtn: true,
      }).element;
      active = 0;
      load();
      draw();
    },
  };
}
