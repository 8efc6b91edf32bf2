import { clientSettingsDefaults } from "../../source/service/clientSettings.ts";
import { ovConst } from "../../source/service/ovConst.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

const fontSizes: Record<string, string> = { 0: "85%", 1: "100%", 2: "110%", 3: "120%" };
const messageTexts = ["messageText", "messageUserName", "messageKanban"].map((name) => `._messagesFontSize .${name}`);
const fontRule = new CSSStyleSheet();

/** Updates the page after the settings have changed. */
export function applySettings(): void {
  const settings = ovConst.ClientSettings;
  const size = fontSizes[settings.SpecialMessagesFontSize];
  fontRule.replaceSync(size ? `${messageTexts.join()} { font-size: ${size}; }` : "");
  if (!document.adoptedStyleSheets.includes(fontRule)) document.adoptedStyleSheets.push(fontRule);

  const isDark = settings.GeneralUITheme === "dark";
  document.body.classList.toggle("dark", isDark);
  document.body.classList.toggle("light", !isDark);
  // The page needs the theme at its start, before the settings are loaded.
  ovService.storage.put("cliTheme", isDark ? "dark" : "light");

  // Text fields inherit this value.
  document.body.spellcheck = Boolean(Number(settings.GeneralSpellCheck));
  document.body.classList.toggle("withoutSendButton", !Number(settings.GeneralShowSendButton));
  document.body.classList.toggle("blobMode", settings.GeneralMessageViewStyle === "blob");
  document.body.classList.toggle("separateMessages", Boolean(Number(settings.GeneralSeparateMyMessages)));

  // With a page size of 0 or NaN, every dialog would stay empty.
  const pageSize = Number(settings.SysEventsHistory_1_Num);
  ovConst.countHistoryMessagesLoad = pageSize > 0 ? pageSize : clientSettingsDefaults.SysEventsHistory_1_Num;
}
