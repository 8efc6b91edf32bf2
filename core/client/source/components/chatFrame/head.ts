import { html, nothing, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { dialogActions, headButtons } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { actionButtons } from "../../ui/actionButtons.ts";
import { menuEntries } from "../../ui/contributions.ts";
import { type Content, toolButton } from "../../ui/elements.ts";
import { openMenu } from "../../ui/overlays.ts";
import { conferencePicture, nameWithoutMark, personPicture } from "../../ui/person.ts";
import { text } from "../../ui/texts.ts";
import type { Conversation } from "./openDialog.ts";

/** The head of the conversation: name, call buttons and menu. Returns the function that draws it. */
export function conversationHead(conversation: Conversation): () => Content {
  const { root, draw } = conversation;
  let isLeftHidden = false;
  let unreadDialogs = 0;

  const toggleLeft = () => {
    if (!ovService.checkRights(CMD.RS.QCommonAllowDialogs)) root.$broadcast("showHideMenu");
    else root.$broadcast(isLeftHidden ? "showLeftSide" : "hideLeftSide");
  };
  const onLeftSide = (isHidden: boolean) => () => {
    isLeftHidden = isHidden;
    draw();
  };

  root.$on("hideLeftSide", onLeftSide(true));
  root.$on("showLeftSide", onLeftSide(false));
  root.$on("setUniBadge", (_event, [count]) => {
    unreadDialogs = count;
    draw();
  });
  root.$on("changeStateForUser", draw);
  root.$on("allUsersOnlineStatusesChanged", draw);
  headButtons.addEventListener("change", draw);

  return () => {
    const { dialog } = conversation;
    if (!dialog) return nothing;
    const title = nameWithoutMark(dialog.title);
    const presence = (!dialog.isConference && root.$broadcast("getUserState", [dialog.number])) || 0;
    const menu = `${text(isLeftHidden ? "show" : "hide")} ${text("menu").toLowerCase()}`;
    return html`<header class="ov-panel-head">
      ${toolButton({
        id: "hideMainMenu",
        icon: isLeftHidden ? "chevron-right" : "chevron-left",
        label: menu,
        run: toggleLeft,
        badge: isLeftHidden ? unreadDialogs : 0,
      })}
      <button
        type="button"
        id="displayNameChatFrame"
        aria-controls="rightSide"
        title=${tooltip(dialog)}
        @click=${() => void root.$broadcast("toggleTool")}
      >
        ${picture({ ...dialog, title }, presence)}
        <span class="ov-item-text">
          <b class="ov-cut" title=${title}>${title}</b>
          ${line(dialog, presence)}
        </span>
      </button>
      ${actionButtons(headButtons, "call", dialog)}
      ${toolButton({
        id: "btnTopContextMenu",
        icon: "ellipsis-v",
        label: text("message.menu"),
        run: ({ currentTarget }) =>
          openMenu(menuEntries(dialogActions, dialog), currentTarget as Element, conversation.focus),
      })}
    </header>`;
  };
}

function tooltip({ isConference, number }: OpenDialog): string {
  return isConference ? `UID: ${number}` : `UIN: ${number}`;
}

function picture({ isConference, number, title }: OpenDialog, presence: number): TemplateResult {
  return isConference ? conferencePicture(number) : personPicture(number, title, presence);
}

/** Draws the topic of a conference, or the presence of the partner. */
function line({ isConference, topic }: OpenDialog, presence: number): Content {
  const shown = isConference ? topic : ovService.getMyStatusTxt(presence);
  return shown ? html`<span class="ov-item-line ov-cut" title=${shown}>${shown}</span>` : nothing;
}
