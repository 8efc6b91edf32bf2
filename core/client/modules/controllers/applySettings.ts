import { clientSettingsDefaults } from "../../source/service/clientSettings.ts";
import { ovConst } from "../../source/service/ovConst.ts";
import type { RootScope } from "../ovtools/other/ovComponents.ts";

declare module "../ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** The chosen size of pictures in a conversation. */
    thumbsSize: (typeof ovConst.imageSize)[string];
  }
}

const fontSizes: Record<string, string> = { 0: "85%", 1: "100%", 2: "110%", 3: "120%" };
const messageTexts = ["messageText", "messageUserName", "messageKanban"].map((name) => `._messagesFontSize .${name}`);
const fontRule = new CSSStyleSheet();

/** Makes the page look as the settings say. */
export function applySettings(root: RootScope): void {
  const settings = ovConst.ClientSettings;
  const size = fontSizes[settings.SpecialMessagesFontSize];
  fontRule.replaceSync(size ? `${messageTexts.join()} { font-size: ${size}; }` : "");
  if (!document.adoptedStyleSheets.includes(fontRule)) document.adoptedStyleSheets.push(fontRule);

  const sendButton = document.getElementById("btnSendText");
  if (sendButton) sendButton.hidden = !settings.GeneralShowSendButton;
  document.body.classList.toggle("blobMode", settings.GeneralMessageViewStyle === "blob");
  document.body.classList.toggle("separateMessages", Boolean(Number(settings.GeneralSeparateMyMessages)));

  root.thumbsSize = ovConst.imageSize[settings.SysEventsImagesThumbsSize] ?? ovConst.imageSize.big!;
  // A page of no length, or of none that can be read, would leave every dialog empty.
  ovConst.countHistoryMessagesLoad =
    Number(settings.SysEventsHistory_1_Num) || clientSettingsDefaults.SysEventsHistory_1_Num;
}
