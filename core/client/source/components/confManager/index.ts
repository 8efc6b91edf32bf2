import "@vaadin/button";
import { html, nothing, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import type { WindowView } from "../../service/views.ts";
import { emptyState, icon, itemContent, loadingState, toolButton } from "../../ui/elements.ts";
import { runAsResult } from "../../ui/keyboardFocus.ts";
import { LongList } from "../../ui/longList.ts";
import { askText } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { gridKeys } from "../../ui/rowKeys.ts";
import { searchKey } from "../../ui/searchKey.ts";
import { text } from "../../ui/texts.ts";
import { makeConference } from "../createConf/makeConference.ts";

type Conference = ServerMessages[typeof CMD.sc_get_channels_list][number];

const { PASSWORD, STANDARD } = CMD.confType;
const typeIcons: Readonly<Record<number, string>> = { [PASSWORD]: "key", [STANDARD]: "users" };
const rowHeight = 52;

/**
 * Lists all conferences of the server that the user may see. The user enters one, or creates one with the typed name.
 */
export function createWindow(root: RootScope): WindowView<"ConfManager"> {
  let close = () => {};

  function open(): void {
    let conferences: Conference[] | undefined;
    const list = new LongList<Conference>(rowHeight, row, ({ UID }) => UID);
    const field = document.createElement("input");
    const typed = () => field.value.trim();
    const box = new PageWindow({ id: "ConfManagerWindow", width: 400, leave, submit: openOrCreate });

    function leave(): void {
      if (!field.value) close();
      else {
        field.readOnly = false;
        field.value = "";
        draw();
      }
    }

    /** Enter opens the conference with exactly the typed name, or creates it. */
    function findTyped() {
      const known = conferences?.find(({ Name }) => Name === typed());
      return { known, isAllowed: ovService.checkRights(known ? CMD.RS.QTxtChJoin : CMD.RS.QTxtChCreate) };
    }

    function openOrCreate(): void {
      const name = typed();
      // Without a connection the request would be lost, so the name stays in the window.
      if (!name || !ovConst.LoggedIn) return;
      if (!conferences) {
        // Enter waits for the list. What the user types until then, such as the password, isn't part of the name.
        field.readOnly = true;
        return;
      }
      const { known, isAllowed } = findTyped();
      if (!isAllowed) {
        const number = known ? 8 : 7;
        root.$broadcast("ErrorMsg", [number, ovService.Error(number)]);
        close();
        return;
      }
      if (known) {
        void enter(known);
        return;
      }
      close();
      makeConference(root, { name });
    }

    /** Members of a conference enter it without a password. */
    async function enter({ UID, Name, ConfType, Secured }: Conference): Promise<void> {
      close();
      let isInside = false;
      root.$broadcast("isConfOpen", [
        `dUID-${UID}`,
        (isOpen) => {
          isInside = isOpen;
        },
      ]);
      if (isInside || !(Secured || ConfType === PASSWORD)) return void root.$broadcast("OpenConf", [UID]);
      const password = await askText({
        title: Name,
        label: text("password"),
        secret: true,
        mayBeEmpty: true,
        confirm: text("enter"),
        cancel: text("cancel"),
      });
      if (password !== null) root.$broadcast("OpenConf", [UID, password]);
    }

    function row(conference: Conference): TemplateResult {
      const { Name, Topic, UsersCount, ConfType } = conference;
      return html`<button type="button" class="ov-item" @click=${() => void enter(conference)}>
        ${itemContent({
          picture: icon(`${typeIcons[ConfType] ?? "eye"} fa-fw`),
          title: html`<span class="ov-item-time">(${UsersCount})</span> ${Name}`,
          line: Topic,
        })}
      </button>`;
    }

    function draw(): void {
      const wanted = searchKey(typed());
      list.items = (conferences ?? []).filter(({ Name, Topic }) => searchKey(`${Name}\n${Topic}`).includes(wanted));
      const { known, isAllowed } = findTyped();
      const isHinted = typed() && conferences && isAllowed;
      box.draw({
        title: text("conf.list"),
        tools: toolButton({ icon: "times", label: text("close"), run: close }),
        body: html`<span class="ov-input">${icon("search")}${field}</span>
          <p class="ov-field-hint ov-cut" role="status">
            ${isHinted ? text(known ? "conf.enterOpens" : "conf.enterCreates", typed()) : nothing}
          </p>
          <div class="ov-short-list">
            ${list.items.length ? list.element : conferences ? emptyState("users", text("notFound")) : loadingState()}
          </div>`,
        buttons: html`<vaadin-button
          id="createNewConfBtn"
          theme="primary"
          ?disabled=${!wanted || !conferences}
          @click=${openOrCreate}
        >
          ${text("enter")}
        </vaadin-button>`,
      });
    }

    function load(): void {
      root.SendCMDToServer([
        CMD.cs_get_channels_list,
        ovConst.SessionID,
        (found) => {
          conferences = found;
          draw();
          const isEntered = field.readOnly;
          field.readOnly = false;
          // A new conference needs another Enter, as the user hasn't seen yet that none has this name.
          if (isEntered && findTyped().known) runAsResult(openOrCreate);
        },
      ]);
    }

    close = () => {
      close = () => {};
      // Enter no longer waits for the list.
      field.readOnly = false;
      box.close();
      root.$broadcast("focusToEnterChat");
    };
    Object.assign(field, {
      id: "conManagerFilterField",
      placeholder: text("name"),
      ariaLabel: text("name"),
    });
    field.addEventListener("input", draw);
    // Enter in the field opens or creates a conference. The down arrow moves to the list.
    field.addEventListener("keydown", (event) => {
      if (event.key !== "ArrowDown") return;
      event.preventDefault();
      list.element.querySelector("button")?.focus();
    });
    list.element.addEventListener("keydown", gridKeys);
    draw();
    load();
  }

  return {
    show() {
      close();
      open();
    },
  };
}
