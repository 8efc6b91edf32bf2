/**
 * All settings: a row for each item, by section. To add a setting, define its default in service/clientSettings.ts and
 * add a row here. The view saves it, and `applySettings` applies it at once where that is necessary.
 */
import type { OtherTexts, TextNumber } from "../../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { ClientSettings, SwitchKey } from "../../service/clientSettings.ts";
import { type TextKey, text } from "../../ui/texts.ts";

/** A text from one of the text tables, or one that is the same in every language. */
type Words = () => string;
const own = (id: TextNumber) => () => ovService.Lang(id);
const admin = (id: OtherTexts["admin"]) => () => ovService.Lang({ id, from: "admin" });
const common = (id: OtherTexts["common"]) => () => ovService.Lang({ id, from: "common" });
const client = (key: TextKey) => () => text(key);
const fixed = (words: string) => () => words;

type Key = keyof ClientSettings;
export type Choices = readonly (readonly [value: string | number, label: Words])[];

interface Setting {
  key: Key;
  label: Words;
}
export interface SwitchItem extends Setting {
  kind: "switch";
  key: SwitchKey;
}
export interface ChoiceItem extends Setting {
  /** A "choice" shows all its options, a "list" only the selected one. */
  kind: "choice" | "list";
  choices: Choices;
}
export interface CountItem extends Setting {
  kind: "count";
  range: readonly [least: number, most: number, step: number];
}
export interface TextItem extends Setting {
  kind: "text";
}
/** Opens a window to try something out. */
export interface ButtonItem {
  kind: "button";
  id: string;
  label: Words;
}
/** A long group of items that users seldom need. */
export interface FoldedItems {
  kind: "folded";
  label: Words;
  items: readonly SwitchItem[];
}
export type Item = ButtonItem | SwitchItem | ChoiceItem | CountItem | TextItem | FoldedItems;

export interface Section {
  title: Words;
  items: readonly Item[];
}

const toggle = (key: SwitchKey, label: Words): SwitchItem => ({ kind: "switch", key, label });
const choice = (key: Key, label: Words, ...choices: Choices): ChoiceItem => ({ kind: "choice", key, label, choices });
const list = (key: Key, label: Words, ...choices: Choices): ChoiceItem => ({ kind: "list", key, label, choices });
const count = (key: Key, label: Words, range: CountItem["range"]): CountItem => ({ kind: "count", key, label, range });
const input = (key: Key, label: Words): TextItem => ({ kind: "text", key, label });

export const sections: readonly Section[] = [
  {
    title: admin(1350),
    items: [
      choice(
        "GeneralUITheme",
        client("settings.theme"),
        ["light", client("settings.light")],
        ["dark", client("settings.dark")],
      ),
      toggle("GeneralConfirmExit", admin(1352)),
      choice("GeneralMainWindow", admin(1353), [0, admin(683)], [1, admin(1355)], [2, admin(1356)]),
      choice(
        "SpecialMessagesFontSize",
        admin(1664),
        ...(([1667, 1668, 1669, 1670] as const).map((id, size) => [size, admin(id)] as const) satisfies Choices),
      ),
    ],
  },
  {
    title: admin(1357),
    items: [
      toggle("GeneralShowSendButton", admin(1358)),
      toggle("GeneralCtrlEnterSend", admin(1359)),
      toggle("GeneralSpellCheck", admin(1360)),
      toggle("GeneralDoubleClickPagesClose", own(614)),
      toggle("GeneralSeparateMyMessages", own(709)),
      toggle("EmbedSocialSnippets", own(1145)),
      input("MapTiles", () => text("map.tiles")),
      input("IpLocationPage", () => text("profile.whereIs")),
      toggle("GeneralOnlyOnlineInCommonContacts", own(712)),
      choice("GeneralContactsSortStyle", own(742), [1, own(744)], [2, own(743)]),
      choice("DialogDisplayMode", own(982), ["split", own(983)], ["tabs", own(984)]),
      choice("GeneralMessageViewStyle", own(1120), ["classic", own(1121)], ["blob", own(1122)]),
      list("GeneralMessageGlueMinutes", own(1123), [1, own(1124)], [2, own(1125)], [5, own(1126)], [10, own(1127)]),
    ],
  },
  {
    title: admin(1367),
    items: [
      toggle("EventsPopupOnNewBBS", admin(1368)),
      toggle("EventsPopupOnChannelMessage", admin(1369)),
      toggle("EventsPopupOnPrivateMessage", admin(1370)),
    ],
  },
  {
    title: admin(1373),
    items: [
      toggle("EventsShowPopupTrayWindow", admin(1374)),
      toggle("EventsTrayBBSMsg", admin(1368)),
      toggle("EventsTrayChMsg", admin(1369)),
      toggle("EventsTrayPvMsg", admin(1370)),
      toggle("EventsTrayBlinkOnTaskBar", admin(1842)),
    ],
  },
  {
    title: admin(1402),
    items: [
      toggle("SoundsAllSoundsOff", admin(1403)),
      {
        kind: "folded",
        label: admin(1681),
        items: [
          toggle("SoundsSndJoin", admin(1404)),
          toggle("SoundsSndLeave", admin(1405)),
          toggle("SoundsSndChat", admin(1406)),
          toggle("SoundsSndChatType", admin(1409)),
          toggle("SoundsSndChatBS", admin(1410)),
          toggle("SoundsSndChatRet", admin(1411)),
          toggle("SoundsSndNewMsg", admin(1412)),
          toggle("SoundsSndPrivate", admin(1413)),
          toggle("SoundsSndBroadcast", admin(1415)),
          toggle("SoundsSndFilesExchangeRequest", admin(1417)),
          toggle("SoundsSndFilesExchangeDone", admin(1418)),
          toggle("SoundsSndMediaCall", admin(1419)),
          toggle("SoundsSndMediaBusy", admin(1420)),
          toggle("SoundsSndMediaCallReject", admin(1421)),
          toggle("SoundsSndMediaIncomingCall", admin(1422)),
          toggle("SoundsSndMediaEndCall", admin(1423)),
        ],
      },
    ],
  },
  {
    title: admin(29),
    items: [
      toggle("SysEventsShowImagesInChat", admin(1425)),
      list(
        "SysEventsImagesThumbsSize",
        admin(1822),
        ...(([1823, 1824, 1825, 2067] as const).map((id, size) => [size, admin(id)] as const) satisfies Choices),
      ),
      toggle("SysEventsEnableEmotions", admin(1427)),
    ],
  },
  {
    title: admin(1445),
    items: [
      choice("SysEventsLoadHistoryType", admin(1449), [0, admin(1446)], [1, admin(1447)]),
      count("SysEventsHistory_1_Num", admin(1450), [1, 999, 1]),
      toggle("LoadHistoryToConf", admin(1880)),
      toggle("LoadHistoryToPrivate", admin(1881)),
    ],
  },
  {
    title: admin(838),
    items: [
      input("SendFilesInputFilesDir", admin(1457)),
      choice("SendFilesUploadMode", own(961), ["stream", own(962)], ["block", own(963)]),
      toggle("PreviewDropFile", own(717)),
    ],
  },
  {
    title: admin(1851),
    items: [
      list("IceTransportPolicy", admin(1856), ["relay", admin(1854)], ["all", admin(1855)]),
      list(
        "VideoResolution",
        own(972),
        ["auto", own(973)],
        ["1080", fixed("1080p (1920×1080)")],
        ["720", fixed("720p (1280×720)")],
        ["480", fixed("480p (854×480)")],
        ["360", fixed("360p (640×360)")],
      ),
      toggle("RecordMediaCalls", admin(2356)),
      input("RecordMediaCallsDir", admin(2357)),
      toggle("BackgroundBlur", own(964)),
      count("BackgroundBlurStrength", own(966), [0, 100, 5]),
      { kind: "button", id: "blurTestButton", label: own(965) },
    ],
  },
  {
    title: common(776),
    items: [
      list(
        "AudioMsgFormat",
        client("settings.audioFormat"),
        ["mp3", client("settings.mp3")],
        ["wav", client("settings.wav")],
      ),
      list(
        "AudioMsgBitRate",
        client("settings.bitrate"),
        ...([64, 96, 128].map((rate) => [rate, fixed(`${rate} kbps`)] as const) satisfies Choices),
      ),
      count("AudioMsgMaxDuration", own(774), [5, 600, 5]),
      input("AudioMsgSavePath", own(775)),
    ],
  },
  {
    title: admin(574),
    items: [
      input("AdditionalPrivateInfoFields", admin(1470)),
      input("AdditionalProgramCaption", admin(1471)),
      input("AdditionalSystemTrayText", admin(1472)),
    ],
  },
];
