/**
 * All settings: a row for each item, by section. To add a setting, define its default in service/clientSettings.ts and
 * add a row here. The view saves it, and `applySettings` applies it at once where that is necessary.
 */
import type { ClientSettings, SwitchKey } from "../../service/clientSettings.ts";
import type { TextKey } from "../../ui/texts.ts";

/** A text that is the same in every language. */
const fixed = (words: string) => () => words;

type Key = keyof ClientSettings;
export type Choices = readonly (readonly [value: string | number, label: TextKey | (() => string)])[];

interface Setting {
  key: Key;
  label: TextKey;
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
  label: TextKey;
}
/** A long group of items that users seldom need. */
export interface FoldedItems {
  kind: "folded";
  label: TextKey;
  items: readonly SwitchItem[];
}
export type Item = ButtonItem | SwitchItem | ChoiceItem | CountItem | TextItem | FoldedItems;

export interface Section {
  title: TextKey;
  items: readonly Item[];
}

const toggle = (key: SwitchKey, label: TextKey): SwitchItem => ({ kind: "switch", key, label });
const choice = (key: Key, label: TextKey, ...choices: Choices): ChoiceItem => ({ kind: "choice", key, label, choices });
const list = (key: Key, label: TextKey, ...choices: Choices): ChoiceItem => ({ kind: "list", key, label, choices });
const count = (key: Key, label: TextKey, range: CountItem["range"]): CountItem => ({
  kind: "count",
  key,
  label,
  range,
});
const input = (key: Key, label: TextKey): TextItem => ({ kind: "text", key, label });

export const sections: readonly Section[] = [
  {
    title: "settings.general",
    items: [
      choice("GeneralUITheme", "settings.theme", ["light", "settings.light"], ["dark", "settings.dark"]),
      toggle("GeneralConfirmExit", "settings.confirmExit"),
      choice(
        "GeneralMainWindow",
        "settings.mainWindow",
        [0, "settings.doNothing"],
        [1, "settings.hideWindow"],
        [2, "settings.maximizeWindow"],
      ),
      choice(
        "SpecialMessagesFontSize",
        "settings.fontSize",
        [0, "settings.smallFont"],
        [1, "settings.typicalFont"],
        [2, "settings.bigFont"],
        [3, "settings.hugeFont"],
      ),
    ],
  },
  {
    title: "settings.chatWindow",
    items: [
      toggle("GeneralShowSendButton", "settings.sendButton"),
      toggle("GeneralCtrlEnterSend", "settings.ctrlEnter"),
      toggle("GeneralSpellCheck", "settings.spelling"),
      toggle("GeneralDoubleClickPagesClose", "settings.doubleClickCloses"),
      toggle("GeneralSeparateMyMessages", "settings.separateMessages"),
      toggle("EmbedSocialSnippets", "settings.snippets"),
      input("MapTiles", "map.tiles"),
      input("IpLocationPage", "profile.whereIs"),
      toggle("GeneralOnlyOnlineInCommonContacts", "settings.onlyOnline"),
      choice("GeneralContactsSortStyle", "settings.contactOrder", [1, "settings.byName"], [2, "settings.byUin"]),
      choice("DialogDisplayMode", "settings.dialogList", ["split", "settings.splitLists"], ["tabs", "settings.tabs"]),
      choice(
        "GeneralMessageViewStyle",
        "settings.messageStyle",
        ["classic", "settings.classic"],
        ["blob", "settings.bubbles"],
      ),
      list(
        "GeneralMessageGlueMinutes",
        "settings.groupMessages",
        [1, "settings.oneMinute"],
        [2, "settings.twoMinutes"],
        [5, "settings.fiveMinutes"],
        [10, "settings.tenMinutes"],
      ),
    ],
  },
  {
    title: "settings.bringToFront",
    items: [
      toggle("EventsPopupOnNewBBS", "settings.onBoardMessage"),
      toggle("EventsPopupOnChannelMessage", "settings.onConfMessage"),
      toggle("EventsPopupOnPrivateMessage", "settings.onPrivateMessage"),
    ],
  },
  {
    title: "settings.tray",
    items: [
      toggle("EventsShowPopupTrayWindow", "settings.trayWindows"),
      toggle("EventsTrayBBSMsg", "settings.onBoardMessage"),
      toggle("EventsTrayChMsg", "settings.onConfMessage"),
      toggle("EventsTrayPvMsg", "settings.onPrivateMessage"),
      toggle("EventsTrayBlinkOnTaskBar", "settings.flash"),
    ],
  },
  {
    title: "settings.sounds",
    items: [
      toggle("SoundsAllSoundsOff", "settings.noSounds"),
      {
        kind: "folded",
        label: "settings.singleSounds",
        items: [
          toggle("SoundsSndJoin", "sound.join"),
          toggle("SoundsSndLeave", "sound.leave"),
          toggle("SoundsSndChat", "sound.phrase"),
          toggle("SoundsSndChatType", "sound.type"),
          toggle("SoundsSndChatBS", "sound.erase"),
          toggle("SoundsSndChatRet", "sound.enter"),
          toggle("SoundsSndNewMsg", "board.new"),
          toggle("SoundsSndPrivate", "sound.privateMessage"),
          toggle("SoundsSndBroadcast", "sound.broadcast"),
          toggle("SoundsSndFilesExchangeRequest", "sound.filesOffered"),
          toggle("SoundsSndFilesExchangeDone", "sound.filesDone"),
          toggle("SoundsSndMediaCall", "sound.ringing"),
          toggle("SoundsSndMediaBusy", "sound.busy"),
          toggle("SoundsSndMediaCallReject", "sound.callFailed"),
          toggle("SoundsSndMediaIncomingCall", "sound.incomingCall"),
          toggle("SoundsSndMediaEndCall", "sound.callEnded"),
        ],
      },
    ],
  },
  {
    title: "settings.messages",
    items: [
      toggle("SysEventsShowImagesInChat", "settings.showImages"),
      list(
        "SysEventsImagesThumbsSize",
        "settings.imageSize",
        [0, "settings.smallImages"],
        [1, "settings.standardImages"],
        [2, "settings.bigImages"],
        [3, "settings.largeImages"],
      ),
      toggle("SysEventsEnableEmotions", "settings.noSmileys"),
    ],
  },
  {
    title: "settings.loadHistory",
    items: [
      choice(
        "SysEventsLoadHistoryType",
        "settings.historyMode",
        [0, "settings.noHistory"],
        [1, "settings.lastMessages"],
      ),
      count("SysEventsHistory_1_Num", "settings.messageCount", [1, 999, 1]),
      toggle("LoadHistoryToConf", "settings.confHistory"),
      toggle("LoadHistoryToPrivate", "settings.privateHistory"),
    ],
  },
  {
    title: "files.title",
    items: [
      input("SendFilesInputFilesDir", "settings.filesFolder"),
      choice("SendFilesUploadMode", "settings.uploadMode", ["stream", "settings.stream"], ["block", "settings.chunks"]),
      toggle("PreviewDropFile", "settings.previewFiles"),
    ],
  },
  {
    title: "settings.calls",
    items: [
      list("IceTransportPolicy", "settings.callRoute", ["relay", "settings.viaServer"], ["all", "settings.direct"]),
      list(
        "VideoResolution",
        "settings.videoResolution",
        ["auto", "settings.auto"],
        ["1080", fixed("1080p (1920×1080)")],
        ["720", fixed("720p (1280×720)")],
        ["480", fixed("480p (854×480)")],
        ["360", fixed("360p (640×360)")],
      ),
      toggle("RecordMediaCalls", "settings.recordCalls"),
      input("RecordMediaCallsDir", "settings.callsFolder"),
      toggle("BackgroundBlur", "settings.blur"),
      count("BackgroundBlurStrength", "settings.blurStrength", [0, 100, 5]),
      { kind: "button", id: "blurTestButton", label: "settings.blurTest" },
    ],
  },
  {
    title: "voice.title",
    items: [
      list("AudioMsgFormat", "settings.audioFormat", ["mp3", "settings.mp3"], ["wav", "settings.wav"]),
      list(
        "AudioMsgBitRate",
        "settings.bitrate",
        ...([64, 96, 128].map((rate) => [rate, fixed(`${rate} kbps`)] as const) satisfies Choices),
      ),
      count("AudioMsgMaxDuration", "settings.maxRecording", [5, 600, 5]),
      input("AudioMsgSavePath", "settings.voiceFolder"),
    ],
  },
  {
    title: "settings.more",
    items: [
      input("AdditionalPrivateInfoFields", "settings.cardFields"),
      input("AdditionalProgramCaption", "settings.windowTitle"),
      input("AdditionalSystemTrayText", "settings.trayHint"),
    ],
  },
];
