/** Types of the records that travel between the host and the page. */

/** A number that the server or a form may also send as decimal text. */
export type Numeric = number | string;
/** A flag: 0 or 1 when read from the database, a boolean when sent by the page. */
export type Flag = boolean | number;
/** The page's ID of a listed server, new in each run. Empty for data that belongs to no server. */
export type ListId = string | null | undefined;
/** A user's number. Empty or 0 for data that belongs to no user. */
export type UserKey = Numeric | null | undefined;

/** A chat server in the list: saved, found on the local network, or both. */
export interface ServerEntry {
  ID: string;
  /** Database row of a saved server. Missing if the server was only found on the network. */
  ServerID?: number;
  ServHost: string;
  Port: Numeric;
  ServName?: string | null;
  ServDesc?: string | null;
  /** The password to send to the server, or `true` if a server found on the network requires one. */
  ServPass?: string | boolean | null;
  AltHost?: string | null;
  AltPort?: Numeric | null;
  Secured?: Flag | null;
}

/** The fields of a server, in the order in which the page sends them. */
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

/** Why a host command failed. */
export interface HostError {
  /** One of `CMD.errHost`, whose text is in the user's language, or 0 for any other failure. */
  code: number;
  msg: string;
  params: unknown[];
}

/** The page's own settings. The host reads the ones listed here, and stores all others unchanged. */
export interface WindowSettings {
  SendFilesInputFilesDir?: string;
  SendFilesUploadMode?: string;
  SendFilesBasePort?: Numeric;
  /** How the window opens after an automatic login: 1 hidden, 2 maximised. */
  GeneralMainWindow?: Numeric;
  /** Tooltip of the tray icon. */
  AdditionalSystemTrayText?: string;
  EventsShowPopupTrayWindow?: Numeric | boolean;
  EventsTrayBlinkOnTaskBar?: Numeric | boolean;
  /** 1 once the user has allowed previews from social networks. */
  EmbedSocialSnippets?: Numeric | boolean;
  MapTiles?: string;
  /** Database row of the saved server that the user last worked with. */
  ServID?: Numeric | null;
  CRC32?: Numeric;
  [setting: string]: unknown;
}

/** The paths of the server's web services below its address, and which of them are enabled. */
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

/** The settings row of the profile database, with the folders and versions that belong to it. */
export interface ClientSettings {
  ClientVersion: string;
  client_settings: WindowSettings;
  /** Both folders use "/" as separator. */
  download_folder: string;
  /** Holds everything that the client stores for this user: the database, sounds and recordings. */
  profile_folder: string;
  hardware_id: string;
  webPath: WebServices;
  /** Whether to log in automatically at the next start. */
  autoconnect?: Flag | null;
  uin?: Numeric | null;
  nick?: string | null;
  settings_crc32?: Numeric | null;
  verdb?: Numeric | null;
  dtstart?: string | null;
  statcrc32?: Numeric | null;
}

/** The last login, with as much of it as the user wanted to be remembered. */
export interface AutoconnectRecord {
  pwd: string;
  autoconnect: Flag | null;
  srvpwd: string;
  uin: Numeric | null;
  nick: string | null;
}

/** What the client last told a chat server about itself. Empty before the first connection. */
export interface ClientInformation {
  ProtocolVer?: string;
  Client?: string;
  Packed?: boolean;
  MAC?: string;
  HardwareID?: string;
  NetName?: string;
  Ver?: string;
  OS?: string;
  /** Empty for a connection without TLS. */
  Secured?: true | "";
  UTC?: Numeric;
  NodeRemoteIP?: string;
  NodeUserAgent?: string;
  NodeReferral?: string;
  Interfaces?: unknown[];
}

/** Ports and IDs of the current server, sent when its network settings change. */
export type ServerPorts = Record<string, unknown>;

/** The login data that the mobile client reads from a QR code. */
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
  /** Set if the passwords are remembered ones, which the client only handles in encrypted form. */
  rm?: Flag;
}

export interface WindowState {
  visible: boolean;
  minimize: boolean;
  focus: boolean;
}

/** Progress of a download or an upload, formatted for display. */
export interface ProgressInfo {
  /** The total size, such as "12.5 MB". */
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

/** A file to upload. The page sets the first four members, the host adds the properties of the file. */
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
  /** ID of the upload manager that started the upload. Only that manager handles the host's messages about the file. */
  owner?: string;
}

/** A file on the disk, with its size and time when it was last checked. */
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

/** A file or folder that the host found in a path chosen by the user. */
export interface ListedFile extends FileOnDisk {
  /** The relative path with "/" as separator. It begins with the name of the chosen file or folder. */
  inside: string;
  isFolder: boolean;
}

/** A file that could not be uploaded, with the options for a retry. */
export interface UnsentFile {
  path: string;
  options: UploadOptions;
}

/** What is known about a file to download. */
export interface DownloadFile {
  uin?: UserKey;
  displayName?: string;
  filePath?: string;
  fileDT?: string;
  hash?: string;
  /** In bytes, if the message contains it. */
  size?: number;
  /** Whether the file is an update package of the client. */
  downloadUpdate?: boolean;
  /** ID of the request, which the host returns with its first message about the download. */
  owner?: string;
}

/** The result of downloading an update of the client. */
export interface UpdateEnd {
  ok: boolean;
  /** Missing if the user cancelled the download. */
  problem?: string;
}

export interface UploadFailure {
  code: number;
  msg: string;
  /** ID of the upload manager that started the upload. */
  owner?: string | undefined;
  unsent?: UnsentFile[];
}

/** Tells the window of a single picture what to show, on the channel "previewImg". */
export interface ShownPicture {
  name: string;
  url: string;
  /** Shown instead of a picture that can't be loaded. */
  excuse: string;
  /** The full-size picture, if the profile has a copy. */
  content?: Uint8Array;
}
/** A request from that window, on the channel "previewCtrl". */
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
  /** The file's folder inside the bundle. Empty at the top level. */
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

/** The files and folders of a bundle to download, with paths relative to the target folder. */
export interface BundleDownload {
  BundleID: string;
  /** Name of the target folder. */
  Caption: string;
  Folders: Pick<BundleFolder, "Path">[];
  Files: (Pick<BundleFile, "Name" | "Path" | "Size" | "Hash" | "LastWriteTimeUTC"> & { Url: string })[];
}

/** An entry in the server's file area (FTP). */
export interface FtpEntry {
  type: Numeric;
  name: string;
  size: Numeric;
  time: string;
}

/** Files that go directly to another user's client. */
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

/** The files that another user offers to send directly. */
export interface OfferedContent {
  files: readonly OfferedFile[];
  /** Folders that the sender chose as a whole. Their files are also in `files`. */
  folders: readonly string[];
}

export interface OfferedFile {
  /** Relative path under which the file will be sent, including its folders. */
  path: string;
  size: number;
}

/** The other user's consent to a direct transfer, with the address for the files. */
export interface DirectAcceptance {
  UIN: Numeric;
  Port: Numeric;
  Interfaces: string;
  BufSize?: Numeric;
  UncheckFiles?: string;
}
