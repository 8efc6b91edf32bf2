import { html, render, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ConferenceMember } from "../../service/ovDialogsList/records.ts";
import type { View } from "../../service/views.ts";
import { emptyState, icon, toolButton } from "../../ui/elements.ts";
import { isWebVisitor, nameWithoutMark, personPicture } from "../../ui/person.ts";
import { scheduleDraw, scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";
import { openPersonMenu } from "../main/personMenu.ts";
import { MemberList } from "./memberList.ts";

const { offline } = ovConst.states;

/** The members of the open conference. */
export function createView(root: RootScope): View<"ConfUserList"> {
  let panel: HTMLElement | undefined;
  let uid = 0;

  const stateOf = (uin: number) => root.$broadcast("getUserState", [uin]) ?? offline;
  const people = new MemberList<ConferenceMember>({
    root,
    label: text("members.title"),
    ...{ fieldId: "filterConfUserList", rowId: "member" },
    row,
    isAbsent: ({ UIN }) => stateOf(UIN) === offline,
    openMenu({ UIN, DisplayName }, at) {
      if (UIN !== ovConst.VerlaUIN && !ovService.IM(UIN)) openPersonMenu({ uin: UIN, name: DisplayName }, at);
    },
    changed: () => draw(),
  });

  function load(): void {
    uid = Number(root.GetChatID());
    root.$broadcast("getConfUsersList", [uid, setMembers]);
  }

  function setMembers(members: readonly ConferenceMember[], drawThem = draw): void {
    people.clear();
    for (const member of members) people.put(member);
    drawThem();
  }

  const draw = scheduleDraw(() => {
    if (panel?.hidden !== false) return;
    const present = new Set([...people.uins].filter((uin) => stateOf(uin) !== offline));
    const away = Math.max((root.$broadcast("getUserConfCount", [uid]) ?? 0) - present.size, 0);
    const mayLeave = ovService.checkRights(CMD.RS.QAllowExitTextConfs);
    const onlyPresent = Boolean(Number(ovConst.ClientSettings.GeneralOnlyOnlineInCommonContacts));
    /** Online members come first. */
    const hasFound = people.draw((found, isSearch) => [
      ...found.filter(({ UIN }) => present.has(UIN)),
      ...(onlyPresent && !isSearch ? [] : found.filter(({ UIN }) => !present.has(UIN))),
    ]);
    render(
      html`<div class="ov-panel">
        <div class="ov-form-row ov-members-head">
          <span>
            ${text("members.title")} (${icon("circle statusOnline")} ${present.size} / ${icon("circle-o")} ${away})
          </span>
          ${toolButton({
            id: "leaveConference",
            icon: "sign-out",
            label: text("conf.leave"),
            hidden: !mayLeave,
            run: () => void root.$broadcast("leaveConf", [uid]),
          })}
        </div>
        ${people.field}${hasFound ? people.element : emptyState("search", text("contacts.notFound"))}
      </div>`,
      panel,
    );
  });

  function row({ UIN, DisplayName }: ConferenceMember): TemplateResult {
    const name = nameWithoutMark(DisplayName);
    return html`${personPicture(UIN, name, stateOf(UIN), "small")}
      <span class="ov-cut">${isWebVisitor(DisplayName) ? html`<b>W</b>&nbsp;` : ""}${name}</span>`;
  }

  const drawWhenIdle = scheduleIdleDraw(draw);
  root.$on("addUserToConf", (_event, [members]) => setMembers(members, people.size ? drawWhenIdle : draw));
  root.$on("removeUserFromConf", (_event, [uin]) => {
    people.remove(Number(uin));
    drawWhenIdle();
  });
  root.$on("allUsersOnlineStatusesChanged", drawWhenIdle);
  root.$on("confUpdateUserInfo", (_event, [user]) => {
    const member = people.get(user.UIN);
    if (!member) return;
    people.put({ ...member, ...user } as ConferenceMember);
    drawWhenIdle();
  });
  root.registerRightsCheck("setRightsConfUserList", draw);

  return {
    show(element) {
      panel = element;
      if (uid !== Number(root.GetChatID())) people.showAll();
      people.restart();
      load();
    },
  };
}
