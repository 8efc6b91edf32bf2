/** Records that travel between the host and the page, as they really arrive. */

/** Numbers that the server or a form may also give as their decimal text. */
export type Numeric = number | string;
/** A flag as the database reads it back (0 or 1) or as the page sends it. */
export type Flag = boolean | number;
/** The page's name of a listed server, new in each run; empty for what belongs to no server. */
export type ListId = string | null | undefined;
/** A user's number; empty or 0 for what belongs to no user. */
export type UserKey = Numeric | null | undefined;

/** A chat server of the list: saved, found on the local network, or both. */
export interface ServerEntry {
  ID: string;
  /** Row of the saved server; absent while it was only found on the network. */
  ServerID?: number;
  ServHost: string;
  Port: Numeric;
  ServName?: string | null;
  ServDesc?: string | null;
  /** The password to send to the server; `true` from a server on the network that wants one. */
  ServPass?: string | boolean | null;
  AltHost?: string | null;
  AltPort?: Numeric | null;
  Secured?: Flag | null;
}

/** The fields of a server in the order in which the page sends them. */
export type ServerValues = [
  host: string,
  port: Numeric,
  name?: string | null,
  description?: string | null,
  password?: string | null,
  altHost?: string | null,
  altPort?: Numeric | null,
  secure?: Flag | null,
];

/** Why the host has not done something. */
export interface HostError {
  /** One of the host's numbered errors, whose text is in the user's language; 0 for any other failure. */
  code: number;
  msg: string;
  params: unknown[];
}

/** The page's own settings. The host reads the named ones; the page keeps many more and gets them back untouched. */
export interface WindowSettings {
  SendFilesInputFilesDir?: string;
  SendFilesUploadMode?: string;
  SendFilesBasePort?: Numeric;
  /** How the window shows after an automatic login: 1 hidden, 2 maximised. */
  GeneralMainWindow?: Numeric;
  /** What the icon in the tray says. */
  AdditionalSystemTrayText?: string;
  EventsShowPopupTrayWindow?: Numeric | boolean;
  EventsTrayBlinkOnTaskBar?: Numeric | boolean;
  /** 1 once the user has allowed previews from social networks. */
  EmbedSocialSnippets?: Numeric | boolean;
  MapTiles?: string;
  /** Row of the saved server that the user works with. */
  ServID?: Numeric | null;
  CRC32?: Numeric;
  [setting: string]: unknown;
}

/** Where the server's web services lie below its address, and which of them may be opened. */
export interface WebServices {
  AliasAdmin: string;
  AliasAPI: string;
  AliasChat: string;
  AliasFiles: string;
  AliasForum: string;
  AliasKanban: string;
  LobbyEnable: boolean;
  ForumEnable: boolean;
  KanbanEnable: boolean;
  ChatEnable: boolean;
  AdminEnable: boolean;
}

/** The settings record of the host: the profile's settings row and what belongs to it. */
export interface ClientSettings {
  ClientVersion: string;
  client_settings: WindowSettings;
  /** These folders have "/" as separator. */
  download_folder: string;
  /** Where the client keeps everything of this user: its sounds, the database, recordings. */
  profile_folder: string;
  hardware_id: string;
  webPath: WebServices;
  /** Whether the saved login is used at start. */
  autoconnect?: Flag | null;
  uin?: Numeric | null;
  nick?: string | null;
  settings_crc32?: Numeric | null;
  verdb?: Numeric | null;
  dtstart?: string | null;
  statcrc32?: Numeric | null;
}

/** The last login, as far as the user wanted it remembered. */
export interface AutoconnectRecord {
  pwd: string;
  autoconnect: Flag | null;
  srvpwd: string;
  uin: Numeric | null;
  nick: string | null;
}

/** What the client told the chat server about itself. Empty before the first connection. */
export interface ClientInformation {
  ProtocolVer?: string;
  Client?: string;
  Packed?: boolean;
  MAC?: string;
  HardwareID?: string;
  NetName?: string;
  Ver?: string;
  OS?: string;
  /** Empty on a plain connection. */
  Secured?: true | "";
  UTC?: Numeric;
  NodeRemoteIP?: string;
  NodeUserAgent?: string;
  NodeReferral?: string;
  Interfaces?: unknown[];
}

/** Ports and ids of the current server, sent when its network settings change. */
export type ServerPorts = Record<string, unknown>;

/** What the mobile client needs to log in; read from a QR code. */
export interface QrLogin {
  Addr: string;
  Port: Numeric;
  AddrAlt?: string | null;
  PortAlt?: Numeric | null;
  NodePort?: Numeric;
  SSL?: boolean;
  Domain?: string;
  Login: Numeric;
  Pwd?: string;
  ServerPwd?: string;
  /** Set when the passwords are remembered ones, which travel encrypted inside the client. */
  rm?: Flag;
}

export interface WindowState {
  visible: boolean;
  minimize: boolean;
  focus: boolean;
}

/** Progress of a download or an upload, ready to be shown. */
export interface ProgressInfo {
  /** Size and what is done of it, as "12.5 MB". */
  size: string;
  text: string;
  percent: Numeric;
  name: string;
  /** Downloads only. */
  url?: string;
  rayID?: string;
  /** Uploads only. */
  owner?: string | undefined;
}

/** A file on its way to the server: the page gives the first four members, the host fills in the file's facts. */
export interface UploadOptions {
  Where?: Numeric;
  ID?: Numeric;
  Type?: number;
  chatType?: string;
  FileName?: string;
  Hash?: string;
  fileSize?: number;
  lastModifiedDate?: number;
  resolution?: string;
  /** Which of the page's managers has begun it: the host's messages about the file concern that one alone. */
  owner?: string;
}

/** A file on the disk, as it was when it was last looked at. */
export interface FileOnDisk {
  path: string;
  size: number;
  /** Milliseconds since 1970. */
  lastModified: number;
}

export interface HashedFile extends FileOnDisk {
  /** SHA-1 of the content. */
  hash: string;
}

/** A file or folder as the host found it in a place that the user has chosen. */
export interface ListedFile extends FileOnDisk {
  /** The path with "/" between its parts; it begins with the name of what was chosen. */
  inside: string;
  isFolder: boolean;
}

/** A file that has not reached the server, with what is needed to try again. */
export interface UnsentFile {
  path: string;
  options: UploadOptions;
}

/** What is known of a file that is to be downloaded. */
export interface DownloadFile {
  uin?: UserKey;
  displayName?: string;
  filePath?: string;
  fileDT?: string;
  hash?: string;
  /** In bytes, where the message tells. */
  size?: number;
  /** The client's own update package. */
  downloadUpdate?: boolean;
  /** Who has asked for it: the host's first message about the download brings it back. */
  owner?: string;
}

/** How the download of the client's own update has ended. */
export interface UpdateEnd {
  ok: boolean;
  /** What went wrong, unless the user has stopped it. */
  problem?: string;
}

export interface UploadFailure {
  code: number;
  msg: string;
  /** Who has begun it. */
  owner?: string | undefined;
  unsent?: UnsentFile[];
}

/** What the window of a single picture is told, on "previewImg". */
export interface ShownPicture {
  name: string;
  url: string;
  /** What stands in its place when it can't be shown. */
  excuse: string;
  /** The whole picture, when the profile has it. */
  content?: Uint8Array;
}
/** What it asks for, on "previewCtrl". */
export type PictureControl = "close" | "min" | "max";

/** Files and folders sent as one message. */
export interface BundleRecord {
  BundleID: string;
  Files: BundleFile[];
  Folders: BundleFolder[];
  Caption?: string;
  TotalBytes?: number;
  TotalFiles?: number;
  TotalFolders?: number;
  TotalSize?: number;
  OriginalFileCount?: number;
  FolderCount?: number;
  FailedFileCount?: number;
}

export interface BundleFile {
  ItemID: string;
  Name: string;
  /** Folder of the file inside the bundle, empty at the top. */
  Path: string;
  Size: number;
  Hash: string;
  LastWriteTimeUTC?: string;
  HasDirectory?: boolean;
  Failed?: boolean;
}

export interface BundleFolder {
  ItemID: string;
  Name: string;
  Path: string;
  Attributes?: number;
}

/** What the host is to get of a bundle: its files and folders, with paths inside the folder that they come into. */
export interface BundleDownload {
  BundleID: string;
  /** Names that folder. */
  Caption: string;
  Folders: Pick<BundleFolder, "Path">[];
  Files: (Pick<BundleFile, "Name" | "Path" | "Size" | "Hash" | "LastWriteTimeUTC"> & { Url: string })[];
}

/** An entry of the server's file area. */
export interface FtpEntry {
  type: Numeric;
  name: string;
  size: Numeric;
  time: string;
}

/** Files that go straight to another user. */
export interface DirectTransfer {
  UIN: Numeric;
  FilesCount: number;
  FilesSize: number;
  Desc: string;
  FilesList: DirectFile[];
  myUIN: Numeric;
  filesPath: string;
}

export interface DirectFile {
  fileName: string;
  filePath: string;
  idx: Numeric;
  size: number;
  dir?: boolean;
  sended?: boolean;
}

/** What another user wants to send straight to this one. */
export interface OfferedContent {
  files: readonly OfferedFile[];
  /** Those that he has chosen as a whole; what lies in them is among the files. */
  folders: readonly string[];
}

export interface OfferedFile {
  /** As it will be sent, with the folders inside the offer. */
  path: string;
  size: number;
}

/** The other user's consent to a direct transfer, and where the files can be sent. */
export interface DirectAcceptance {
  UIN: Numeric;
  Port: Numeric;
  Interfaces: string;
  BufSize?: Numeric;
  UncheckFiles?: string;
}
