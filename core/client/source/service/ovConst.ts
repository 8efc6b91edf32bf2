/**
 * The page's global record: constants, and the mutable state of the session. Comments name the unit that writes a
 * field. A reload of the page resets everything to these defaults. Plugins can read the record, so its names stay, even
 * misspelled and unused ones.
 */
import type { ClientSettings as HostSettings, WebServices } from "../../modules/cmd/channelRecords.ts";
import { CMD } from "../../modules/cmd/cmd.ts";
import { defaultWebServices } from "../../modules/cmd/webServices.ts";
import { type ClientSettings, clientSettingsDefaults } from "./clientSettings.ts";
import { keyCodes } from "./keyCodes.ts";
import { session } from "./session.ts";

export type { ClientSettings };

/** The texts of one source, by number. */
type TextTable = Record<string, string>;

/** The login of the current or the next session. */
export interface LoginInfo {
  login: string;
  pwd: string;
  servPwd: string;
  /** Whether the login is remembered. */
  rm: boolean;
}

/** The selected server. All fields are null if there is none. */
export interface ServerInfo {
  Host: string | null;
  Port: number | string | null;
  /** The ID in the list of servers. */
  ID: string | null;
  AltHost?: string | null;
  AltPort?: number | string | null;
  IPv6?: boolean;
  Secured?: boolean | number;
}

/** The user of this client. Fields without a default come with the server's login record. */
export interface UserInfo {
  /** For how many minutes users may edit their own messages. */
  MaxSelfMsgEditTime: number;
  /** In bytes. */
  MaxUploadFileSize: number;
  OptionsPresetCRC32: number;
  /** The version of the server's list of private dialogs. */
  PvDlgIdx: number;
  ChangeID: number;
  UIN: number;
  Nick: string;
  DisplayName: string;
  Sex: number;
  Avatar: number;
  State: number;
  OptionsPresetID: number;
  /** The message templates 1 to 9. */
  Templates: Record<string, string>;
  onlineState: number;
  /** After how many idle minutes the state becomes "away". */
  AutoAwayTime: number;
  HWID: string;
  Domain: string;

  /** The highest change number in the user directory. */
  UsersID?: number;
  CompanyName?: string;
  ServerVer?: string;
  ServerName?: string;
  ServID?: number | string;
  ServerID?: number | string;
  TechID?: number;
  /** The IDs of the connection and the session, which are part of every file address. */
  CID?: number | string;
  sid?: string;
  HTTPS?: boolean;
  PortNode?: number;
  PortFTP?: number;
  ClientType?: string;
  TokenClient?: string;
  hasInvite?: boolean;
  useAltAddr?: boolean;
}

interface SessionState {
  /** The language of the interface. Written by the root controller. */
  Lang: string;
  /** Error texts by error number. Written by the root controller. */
  ErrorText: TextTable;
  /** Texts by source. Written by the text loader. */
  [table: `LMSG_${string}`]: TextTable | undefined;

  /** Empty without a connection. */
  readonly SessionID: string;
  /**
   * Whether commands may be sent: from the end of a login until a logout, the end of the program or a lost connection.
   */
  readonly LoggedIn: boolean;
  LoginInfo: LoginInfo;
  /** Right n is element n - 1. Written by the command hub. */
  MyRightsSet: boolean[];
  PingInterval: number;
  /** The default delay before a reconnect, in milliseconds. */
  reconnectTime: number;
  /** The server's time at login in milliseconds since 1970, and how far the local clock is ahead of it. */
  serverClock: { serverLoginMs: number; offsetMs: number };
  isWindowFocused: boolean;
  /** The displayed name of the robot. Written by the command hub. */
  VerlaName: string;
  /** The last state reported by the host. */
  mainWindowSate: { visible: boolean; minimize: boolean; focus: boolean };
  /** The page size for requests of the history. */
  countHistoryMessagesLoad: number;
  currentDownloadFolder: string;
  /** The user's rights in text conferences, by conference. Written by the command hub. */
  confsGrants: Record<string, unknown>;
  /** Notices of files that wait on the server, by user. Written by the command hub. */
  offlineFiles: Record<string, unknown>;
  /** Checksums of the contact lists, from the server. If one is 0, that list isn't loaded. */
  contactsCaches: { PublicContacts: number; PersonalContacts: number };

  ServerInfo: ServerInfo;
  UserInfo: UserInfo;
  ClientSettings: ClientSettings;
  /** The complete settings record of the host, the version of its database, and the checksum of the stored settings. */
  ClientSettingsData?: HostSettings;
  ClientDbVer?: HostSettings["verdb"];
  settingsCRC32?: HostSettings["settings_crc32"];

  /** The paths of the server's web services. The server may replace them at login. */
  pathAliases: WebServices;
}

const state: SessionState = {
  Lang: "ru",
  ErrorText: {},
  get SessionID() {
    return session.id;
  },
  get LoggedIn() {
    return session.phase === "loaded" || session.phase === "open";
  },
  LoginInfo: { login: "", pwd: "", servPwd: "", rm: false },
  MyRightsSet: [],
  PingInterval: 10_000,
  reconnectTime: 5000,
  serverClock: { serverLoginMs: 0, offsetMs: 0 },
  VerlaName: "Verla",
  isWindowFocused: true,
  mainWindowSate: { visible: true, minimize: false, focus: true },
  countHistoryMessagesLoad: 50,
  currentDownloadFolder: "",
  confsGrants: {},
  offlineFiles: {},
  contactsCaches: { PublicContacts: 0, PersonalContacts: 0 },
  ServerInfo: { Host: "127.0.0.1", Port: 2004, ID: null },
  UserInfo: {
    MaxSelfMsgEditTime: 15,
    MaxUploadFileSize: 0,
    OptionsPresetCRC32: 0,
    PvDlgIdx: 0,
    ChangeID: -1,
    UIN: 0,
    Nick: "__Anonymous__",
    DisplayName: "__Anonymous__",
    Sex: 1,
    Avatar: 0,
    State: 0,
    OptionsPresetID: 0,
    Templates: { 1: "", 2: "", 3: "", 4: "", 5: "", 6: "", 7: "", 8: "", 9: "" },
    onlineState: -1,
    AutoAwayTime: 15,
    HWID: "",
    Domain: "",
  },
  ClientSettings: { ...clientSettingsDefaults },
  pathAliases: { ...defaultWebServices },
};

/** Prefixes of keys that are stored per server and user. */
const storageOpts = {
  DIALOG_LIST: "dialog_list-",
  SMALLUSESRINFO: "smallusersinfo-",
  STATUSICO: "statusU-", // also the class of a user's status icons
  DIALOGOPT: "dialogOpt-",
  INPUTOPTS: "inputOpts-",
  HISTORYDLG: "historyDialogs-",
  MAIN_OPTIONS: "main_options-",
  COMMONTREE: "common_tree-",
  CHATBG: "chatBg-",
  PERSONALTREE: "personal_tree-",
  POPULARSMILES: "popular_smiles-",
  cUserOpt: "cUserOpt-",
} as const;

/** Keys in the page's local storage. */
const storageFields = {
  lang: "cliLang",
  Login: "cliLogin",
  Pwd: "cliPwd",
  ServPwd: "cliServPwd",
  Rm: "cliRm",
  AutoRld: "cliNoAutoConnect", // set if the next start must not log in by itself
  forumToken: "cliForumToken",
  forumTokenUIN: "cliForumTokenUIN",
  reconnectTokenPrefix: "cliReconnectToken_", // followed by the token's purpose
} as const;

interface ImageSize {
  x: number;
  y: number;
  xy: `${number}x${number}`;
}
const small: ImageSize = { x: 120, y: 120, xy: "120x120" };
const medium: ImageSize = { x: 150, y: 150, xy: "150x150" };
const big: ImageSize = { x: 200, y: 200, xy: "200x200" };
const large: ImageSize = { x: 400, y: 400, xy: "400x400" };

const envelope = "M2 5h20v14H2zM2 5l10 8 10-8";
const bubble = "M3 4h18v12H10l-5 4v-4H3zM8 10h.01M12 10h.01M16 10h.01";
const loadIcon = Math.random() < 0.5 ? envelope : bubble;

const constants = {
  _CMD_: CMD,

  storageOpts,
  storageFields,

  // Tokens
  reconnectTokenWhere: "chat",
  serviceTokenLifeDays: 5,
  frameTokenLifeMinutes: 15,
  serviceFrameCloseAfter: 90_000,
  tokenTypes: { ONETIME: 0, REUSABLE: 1 },
  tokenBindIP: false,

  // Sizes and layout
  minChatFrameWidth: 300,
  maxFavoriteEmoji: 11,
  avatars: { SMALL: 19, MEDIUM: 23, LARGE: 32 },
  imageSize: { small, medium, big, large, 0: small, 1: medium, 2: big, 3: large } as Record<string, ImageSize>,
  userFoto: { w: 135, h: 157 },
  minEnterTextHeight: 75,
  containers: { left: "wrapperLeft", center: "wrapperCenter", right: "wrapperRight" },
  errMessageExpire: 5000,
  loadGif: `<span class="ovFlyLoader"><i></i><svg width="24" height="24" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"><path d="${loadIcon}"/></svg></span>`,

  // Enumerations
  states: { offline: -1, online: 0, away: 1, dnd: 2, webOnline: 3 },
  mediaConf: { NONE: 0, VOICE: 1, VIDEO: 2, WEBINAR: 3 },
  traffic_type: { all: 1, cmd: 2, off: 3 },
  whereFiles: { private: 1, conf: 2, forum: 3, kanban: 4, bbs: 5, broadc: 6 },
  KanbanEvents: {
    TASK_ADDED: 1,
    TASK_PERFORMER_CHANGED: 2,
    COMMENT_ADDED: 3,
    TASK_MOVED: 4,
    TASK_CHANGED: 5,
    TASK_DELETED: 6,
    PROJECT_CLOSED: 7,
  },
  ForumNotify: { POST_CREATED: 1, POST_CHANGED: 2 },
  ignores: {
    all: "all",
    confs: "confs",
    confpersonal: "confpersonal",
    confalert: "confalert",
    private: "private",
    privatebeep: "privatebeep",
    info: "info",
    files: "files",
    plugins: "plugins",
  },

  // Markers in texts
  CRLF: "\r\n",
  CR: "\r",
  terminator: "•", // between the fields of several server lists
  terminator2: "\u0002", // this and the next one: inline markup in old messages
  terminator3: "\u0003",
  newLine: "\u000b",
  orvaneLinkTitle: "?specialOrvaneLinkTitle=", // after a link's address, before its escaped title
  ovPara: "L$",
  ftpPersonal: "ftp://personal_",
  ftpPublic: "ftp://public",

  // Fixed names
  lockInterface: "lockInterface", // an event, and the optional first element of a command
  mirrorStreamName: "mirrorStreamName",
  videoStreamName: "videoStreamName",
  audioStreamName: "audioStreamName",
  googleMapsContainer: "googleMapsContainer",

  // Dates
  neverDate: "01.01.1900.00.00.00",
  oneDay: 86_400_000,

  defaultUserFields: clientSettingsDefaults.AdditionalPrivateInfoFields,

  // The built-in robot; its dialog is "UIN-0".
  VerlaUIN: 0,

  keyCodes,
} as const;

type Constants = typeof constants;

export const ovConst: Constants & SessionState = Object.assign(state, constants);
