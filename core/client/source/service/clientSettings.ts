/**
 * The client settings with their defaults. The page and the host exchange them as one record. The host stores them as
 * text, and after loading turns every value that begins with an integer into that number.
 *
 * Settings that no other file names have no effect in this client. They are stored because the server can set them.
 */

/** A number that is a string until the settings have been stored once. */
type NumberText = number | string;
/** The settings page stores booleans. */
type Switch = number | boolean;

export const clientSettingsDefaults = {
  // General
  GeneralShowSendButton: 1 as Switch,
  GeneralConfirmExit: 1 as Switch, // ask before quitting
  GeneralMainWindow: 0, // host: state of the window at the start
  GeneralUITheme: "light", // "light" or "dark"
  GeneralCtrlEnterSend: 0 as Switch,
  GeneralSpellCheck: 1 as Switch,
  GeneralDoubleClickPagesClose: 1 as Switch,
  GeneralMessageViewStyle: "classic", // "classic" or "blob"
  GeneralMessageGlueMinutes: 5,
  GeneralWindowsStart: 1,
  GeneralStartPassword: 0,
  GeneralDailyUpdatesCheck: 1,
  GeneralOpenPrivateByOneClick: 1,
  GeneralFadeWindows: 1,
  GeneralTipOfTheDayNum: 3,
  GeneralShowTipOfTheDay: 0,
  GeneralQuickMsgAutoSend: 0,
  GeneralAutoHideMainWindow: 0,
  GeneralRememberOpenContactGroups: "",
  GeneralSeparateMyMessages: 0 as Switch,
  GeneralOnlyOnlineInCommonContacts: 0 as Switch,
  GeneralContactsSortStyle: 1,

  // Dialogs and messages
  DialogDisplayMode: "split",
  SpecialMessagesFontSize: 1, // 0 to 3: 85, 100, 110, 120 per cent
  SpecialToolsPanelType: 1,
  EmbedSocialSnippets: 1 as Switch, // host: embedded posts of external services
  PreviewDropFile: 0 as Switch,
  LoadHistoryToConf: 1 as Switch,
  LoadHistoryToPrivate: 1 as Switch,

  // Events
  EventsPopupOnNewBBS: 1 as Switch,
  EventsPopupOnChannelMessage: 0 as Switch,
  EventsPopupOnPrivateMessage: 0 as Switch,
  EventsTimeStamp: 1,
  EventsShowPopupTrayWindow: 1 as Switch, // host: system notifications
  EventsTrayBBSMsg: 1 as Switch,
  EventsTrayChMsg: 1 as Switch,
  EventsTrayPvMsg: 1 as Switch,
  EventsTrayBlinkOnTaskBar: 1 as Switch, // host: tray blink and taskbar flash
  EventsTrayDontHide: 0,
  EventsTrayWindowDuration: 5,
  EventsOpenPrivateOnPersonalOrAlert: 0,

  // Sound switches
  SoundsAllSoundsOff: 0 as Switch,
  SoundsSndNewMsg: 1 as Switch,
  SoundsSndBadWord: 1,
  SoundsSndLeave: 1 as Switch,
  SoundsSndJoin: 1 as Switch,
  SoundsSndChatType: 1 as Switch,
  SoundsSndChatBS: 1 as Switch,
  SoundsSndStatus: 1,
  SoundsSndError: 1,
  SoundsSndPrivate: 1 as Switch,
  SoundsSndChatRet: 1 as Switch,
  SoundsSndSignal: 1,
  SoundsSndChat: 1 as Switch,
  SoundsSndBroadcast: 1 as Switch,
  SoundsSndFilesExchangeRequest: 1 as Switch,
  SoundsSndFilesExchangeDone: 1 as Switch,
  SoundsSndScreenShot: 1,
  SoundsSndMediaBusy: 1 as Switch,
  SoundsSndMediaCall: 1 as Switch,
  SoundsSndMediaCallReject: 1 as Switch,
  SoundsSndMediaEndCall: 1 as Switch,
  SoundsSndMediaIncomingCall: 1 as Switch,

  // Sound files
  SoundsSndNewMsgFile: "newmsg.mp3",
  SoundsSndBadWordFile: "badword.mp3",
  SoundsSndLeaveFile: "leave.mp3",
  SoundsSndJoinFile: "join.mp3",
  SoundsSndChatTypeFile: "chattype.mp3",
  SoundsSndChatBSFile: "chatbs.mp3",
  SoundsSndStatusFile: "status.mp3",
  SoundsSndErrorFile: "error.mp3",
  SoundsSndPrivateFile: "private.mp3",
  SoundsSndChatRetFile: "chatret.mp3",
  SoundsSndSignalFile: "signal.mp3",
  SoundsSndChatFile: "chat.mp3",
  SoundsSndBroadcastFile: "broadcast.mp3",
  SoundsSndScreenShotFile: "screenshot.mp3",
  SoundsSndFilesExchangeRequestFile: "filesrequest.mp3",
  SoundsSndFilesExchangeDoneFile: "filesdone.mp3",
  SoundsSndMediaBusyFile: "mediabusy.mp3",
  SoundsSndMediaCallFile: "mediacall.mp3",
  SoundsSndMediaCallRejectFile: "mediacallreject.mp3",
  SoundsSndMediaEndCallFile: "mediaendcall.mp3",
  SoundsSndMediaIncomingCallFile: "mediaincomingcall.mp3",

  // Network
  NetworkReconnectTime: "10" as NumberText, // seconds before a reconnect
  NetworkSecured: 0,
  NetworkProxyType: 0,
  NetworkProxyHost: "",
  NetworkProxyPort: 1080,
  NetworkProxyAuth: 0,
  NetworkProxyUserName: "",
  NetworkProxyUserPass: "",

  // Hot keys
  HotKeysHotKeyOrvane: "<Win>+F12",
  HotKeysHotKeyOrvaneScreenShot: "<Win>+F9",
  HotKeysUseGlobalHotKeys: 1,
  HotKeysEscHide: 1,

  // Smileys and history
  SmileysSmileysSet: "classic",
  SysEventsEnableEmotions: 0 as Switch,
  SysEventsUseMessagesFontLayouts: 1,
  SysEventsLoadHistoryType: 1,
  SysEventsHistory_1_Num: 50, // history page size
  SysEventsShowImagesInChat: 1 as Switch,
  SysEventsImagesThumbsSize: 2, // key of `imageSize`

  // Logs
  LogsServer: 1,
  LogsTxtChannels: 1,
  LogsPrivates: 1,
  LogsFTP: 1,

  // Security and language
  SecurityOptionsPassword: "",
  LanguagesLanguage: "russian.ini",

  // File sending
  SendFilesInputFilesDir: "", // host: download folder
  SendFilesBasePort: "10000" as NumberText, // host: direct file transfers, like the ports below
  SendFilesDataPort: "10001" as NumberText,
  SendFilesBufferSize: "3" as NumberText,
  SendFilesSayYes: 0,
  SendFilesRememberSelectInputFilesFolder: 1,
  SendFilesRandomPorts: 1,
  SendFilesRandomPortStart: "10000" as NumberText,
  SendFilesRandomPortEnd: "20000" as NumberText,
  SendFilesRenameRecievedDuplicates: "",
  SendFilesUploadMode: "stream", // host: upload mode

  // Colours, as decimal numbers
  Colorscolor_ch_pv_back: "13758972" as NumberText,
  Colorscolor_inp_back: "13758972" as NumberText,
  Colorscolor_userslist_back: "13758972" as NumberText,
  Colorscolor_userslist_text: 0,
  Colorscolor_own_nick_text: "255" as NumberText,
  Colorscolor_active_link: "255" as NumberText,
  Colorscolor_visited_link: "8388736" as NumberText,
  Colorscolor_timestamp: "10526880" as NumberText,
  Colorscolor_hello_nick: "13209" as NumberText,
  Colorscolor_users_nick_text: "16711680" as NumberText,

  // Update
  UpdateUseAccountForUpdates: 0,
  UpdateUpdateLogin: "",
  UpdateUpdatePassword: "",
  UpdateUpdateDomain: "",
  UpdateForceUpdateFromOrvaneServerInActiveDirectory: 0,

  // Window and interface
  AdditionalPrivateInfoFields:
    "DISPLAYNAME,SEX,UIN,EMAIL,WORK_PHONE,WORK_DIVDEPT,HOME_BIRTHDAY,WORK_POSITION,WORK_COMPANYNAME,CLIENTVERSION,ROLE",
  AdditionalProgramCaption: "%program% %ver% - %nickname% %company% (%state%)", // window title
  AdditionalSystemTrayText: "Orvane Client",
  InterfaceTrayIconListNumber: 0,
  InterfaceCommonBackground: "",
  InterfaceBackgroundPlacement: "",

  // Media
  MediaNetworkTransportTCP: 1,
  MediaNetworkTransportUDP: 1,
  IceTransportPolicy: "all",
  MediaFilterPrivateTURN: 1,
  PublicStunServer: "", // "stun:HOST:PORT"; helps in calls between networks
  RecordMediaCalls: 0 as Switch,
  RecordMediaCallsDir: "",
  BackgroundBlur: 0 as Switch,
  BackgroundBlurStrength: 50,
  BackgroundBlurSinglePerson: 0,
  VideoResolution: "auto",

  /** Host: the URL of the map tiles, with {z}, {x} and {y}. Without it, maps have a plain background. */
  MapTiles: "",
  /** The URL of an external service that locates an IP address, which is appended. Empty for none. */
  IpLocationPage: "",

  // Voice messages
  AudioMsgFormat: "mp3",
  AudioMsgBitRate: 96,
  AudioMsgMaxDuration: 300,
  AudioMsgSavePath: "",
};

export type ClientSettings = typeof clientSettingsDefaults & {
  /** The stored ID of the last server, which the next start selects. */
  ServID?: number | string | null;
};

/** The settings that are switches. */
export type SwitchKey = {
  [Key in keyof ClientSettings]-?: boolean extends ClientSettings[Key] ? Key : never;
}[keyof ClientSettings];
