/** Writing aids: quick phrases, code snippets and emoji. Their windows are loaded lazily. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { name } from "../../../modules/ovtools/other/fields.ts";
import { lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { attachActions, inputButtons } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import type { Drafts } from "../../service/outbox/drafts.ts";
import { ovConst } from "../../service/ovConst.ts";
import { awaitResult } from "../../ui/keyboardFocus.ts";
import type { MenuEntry } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import type { Conversation } from "../chatFrame/openDialog.ts";

interface Parts {
  emojiList: OvEmojiList;
  drafts: Drafts;
}

const phraseNumbers = [1, 2, 3, 4, 5, 6, 7, 8, 9];

export function addComposerTools(conversation: Conversation, { emojiList, drafts }: Parts): void {
  const { root, input } = conversation;
  const withEditor = lazyLoad(async () => (await import("./phraseEditor.ts")).editPhrases);
  const withCode = lazyLoad(async () => (await import("./codeWindow.ts")).openCodeEditor);
  const withSmiles = lazyLoad(async () =>
    (await import("./emojiPicker.ts")).createEmojiPicker(root, emojiList, conversation.insert),
  );

  function insertPhrase(number: number): void {
    const phrase = ovConst.UserInfo.Templates[number];
    if (!phrase || !conversation.isVisible) return;
    conversation.insert(phrase);
    root.$broadcast("setStatValue", ["n_srv_fastmsg", 1, false]);
  }

  function phrases(): MenuEntry[] {
    const entries = phraseNumbers.map((number) => {
      const phrase = ovConst.UserInfo.Templates[number];
      const label = name(phrase) || "- - - - -";
      return { label, key: `Alt+${number}`, dense: true, disabled: !phrase, run: () => insertPhrase(number) };
    });
    const edit = () => {
      awaitResult();
      withEditor((editPhrases) => void editPhrases(root, conversation.focus));
    };
    return [...entries, { label: text("phrases.edit"), icon: "pencil", apart: true, run: edit }];
  }

  const mayUsePhrases = CMD.RS.QCommonAllowQuickMessages;
  attachActions.add({
    id: "sendTempMsgBtn",
    group: "attach",
    order: 1,
    icon: "comment-o",
    right: mayUsePhrases,
    label: () => text("phrases.title"),
    choices: phrases,
  });
  const keys = phraseNumbers.map((number) => ({
    key: "0".charCodeAt(0) + number,
    altKey: true,
    func: () => ovService.checkRights(mayUsePhrases) && insertPhrase(number),
  }));
  root.hotKeyDispatcher.addPreset("ChatFramephrases", keys, input);

  attachActions.add({
    id: "codeBtn",
    group: "attach",
    order: 5,
    icon: "code",
    label: () => text("code.title"),
    run(dialog: OpenDialog) {
      awaitResult();
      withCode((writeCode) => writeCode(root, dialog, drafts, conversation.focus));
    },
  });

  inputButtons.add({
    id: "smileysButton",
    group: "left",
    order: 1,
    icon: "smile-o",
    label: () => text("smiles.title"),
    run: (_dialog, button) => button && withSmiles((smiles) => smiles.toggle(button)),
  });
}
