/**
 * Enumerations used inside commands, shared by all Orvane programs. This client doesn't use all of them. Values in
 * quotes are sent as texts.
 */

/** Application types that a client reports to the server. */
export const ClientType = {
  WIN32: "win32", // another Windows client
  FTP: "ftp",
  WEB_ADMIN: "admin", // the server's web administration console
  WEB_KANBAN: "kanban", // the server's web kanban board
  WEB_CHAT: "web", // the web chat client
  WEB_SUPPORT: "websupport", // the web support build of the client
  COMMON: "common",
  INTEGRATION_API: "integrationapi", // the integration interface
  WEB_FORUM: "forum", // the server's web forum
  WIN32_NEXT: "win32next", // this desktop client on Windows
  MACOS: "macos", // this desktop client on macOS
  ANDROID: "android", // the Android client
  LINUX: "linux", // this desktop client on Linux
  GUEST: "ovguest", // the guest application
  IOS: "ios", // the iOS client
  UPDATES: "updates",
  FILES: "files",
  ALL: "any", // any application (filters)
  UNKNOWN: "unknown",
} as const;

/** Kinds of a private call. */
export const callType = {
  VOICE: 0, // voice call
  VIDEO: 1, // video call
  SHARING: 2, // screen sharing
} as const;

/**
 * States of a private call. The numbers 1 to 10 have two meanings: `server_state_…` in messages about a call, and
 * `outgoing_call_…` in the client that makes it. For example, 2 means "rejected" in messages, and "busy" in the client.
 */
export const callStates = {
  free: 0,

  // Results of a call, as the server and the other client send them.
  server_state_try: 1,
  server_state_rejected: 2,
  server_state_rejected_os_too_old: 3,
  server_state_accepted: 4,
  server_state_cancelled: 5,
  server_state_cancelled_by_timeout: 6,
  server_state_error: 7,
  server_state_started: 8,
  server_state_closed: 9,
  server_state_busy: 10,

  // Outgoing calls
  outgoing_call_try: 1,
  outgoing_call_busy: 2,
  outgoing_call_rejected: 3,
  outgoing_call_accepted: 4,
  outgoing_call_cancelled: 5,
  outgoing_call_cancelled_by_timeout: 6,
  outgoing_call_remote_error: 7,
  outgoing_call_my_error: 8,
  outgoing_call_started: 9,
  outgoing_call_my_close: 10,
  outgoing_call_remote_close: 11,
  outgoing_call_rejected_user_not_in_contacts: 12,

  // Incoming calls
  incoming_call_try: 101,
  incoming_call_busy: 102,
  incoming_call_rejected: 103,
  incoming_call_accepted: 104,
  incoming_call_cancelled: 105,
  incoming_call_cancelled_by_timeout: 106,
  incoming_call_remote_error: 107,
  incoming_call_my_error: 108,
  incoming_call_started: 109,
  incoming_call_my_close: 110,
  incoming_call_remote_close: 111,
} as const;

/** What to start when a private dialog is opened. */
export const PrivateTask = {
  DEFAULT: 0,
  SEND_FILES: 1,
  SEND_FILES_FROM_EXPLORER: 2,
  VOICE_CALL: 3,
  VIDEO_CALL: 4,
  MY_SCREEN_SHARING: 5,
} as const;

/** Levels of the chat server's log. */
export const serverLogLevel = {
  FATAL: 1, // an error that closes the service or application to prevent (further) loss of data; damage or loss of data is certain
  ERROR: 2, // an error fatal to one operation but not to the service (a file that cannot be opened, missing data, a wrong password); needs an administrator or user
  WARN: 3, // something odd that the program corrects or works around (switch to a backup server, a retried operation, missing optional data)
  INFO: 4, // useful information for operation; the standard level
  DEBUG: 5, // extended diagnostics for administrators
  TRACE: 6, // tracing for deep debugging; very many lines
} as const;

/** What the chat server logs of its traffic. */
export const serverLogEvents = {
  ORVANE_TRAFFIC_IN: 1,
  ORVANE_TRAFFIC_OUT: 2,
  ALL_INPUT_TRAFFIC: 3,
} as const;

/** Presence states. */
export const userStates = {
  offline: -1,
  online: 0,
  away: 1,
  dnd: 2, // do not disturb
  webOnline: 3, // online in the web client
} as const;

export const msgType = {
  OLD_SHIT: 0, // obsolete type
  TEXT: 1, // plain text
  IMAGE: 2, // obsolete image message
  BEEP: 3, // a beep that wakes the addressee
  OLD_FILE: 4, // obsolete file message
  MARKDOWN: 5, // text in markdown
  ACTION: 6, // an action
  LAN_LINK: 7, // a folder in the local network
  ANY_LINK: 8, // a web address
  PREVIEW_CUSTOM_LINK: 9, // a link with a custom preview
  INTEGRATION_API: 10, // a message sent through the integration interface
  SOURCE_CODE: 11, // source code
  MEDIA_CALL: 12, // the final result of a private media call
  IGNORE: 13, // an ignore notice
  SERVICE: 14, // a service message
  CONF_PERSONAL: 15, // a personal message inside a conference
  CONF_ALERT: 16, // an alert message inside a conference
  CONF_CHANGE_TOPIC: 17, // the conference topic was changed
  CONF_BAN: 18, // a user was banned in the conference
  CONF_TURN_OUT: 19, // a user was turned out of the conference
  BROADCAST_NOTIFY: 20, // a broadcast notice
  COMMENT: 21, // a plain text that the web support build doesn't show
  KANBAN_NOTIFY: 22, // a notification of the kanban board
  FILE: 23, // obsolete file message
  LOCATION: 24, // a geographic position
  CONTACT: 25, // a contact card (vCard)
  AUDIO: 26, // an audio recording
  VIDEO: 27, // a video recording
  ADM_DELETE_MESSAGE: 28, // deletion of any message, given by its index
  FORUM_NOTIFY: 29, // a notification of the forum
  SHOW_RECEIVED_FILES: "srf", // local note of files received by direct transfer; never on the wire
  SHOW_UPLOADED_FILES: "suf", // local note of files sent by direct transfer; never on the wire
  PRIVATE_REDIRECT: 30, // a private message redirected from one user to another
  FORWARD: 31, // a forwarded message; the message being forwarded is the container in the field `Msg`
  CLIPBOARD_EXCEL: 32, // clipboard content as the text of a spreadsheet table
  BARCODE: 33, // a QR code or barcode
  FTP_PUBLIC: 34, // a file in the common FTP area
  FTP_PERSONAL: 35, // a file in the personal FTP area
  CONF_LINK: 36, // a link to a text conference, as JSON in the field `Msg`
  CONF_JUST_CREATED: 38, // information about a conference just created
  CONF_INVITED: 40, // one or more users were invited into the conference
  YOUTUBE_LINK: 41, // a YouTube link
  REPLY: 42, // a reply to a message
  REPLY_QUOTE: 43, // a reply quoting a message
  IMAGE_NEW: 44, // an image
  FILE_NEW: 45, // files
  EXCEL_NEW: 46, // clipboard content as the text of a spreadsheet table, current form
  FORMATTED_TEXT: 47, // formatted text
  ORVANE_GUEST: 48, // an invitation of the guest application was sent
  TEXT_WITH_TAGS: 50, // text with tags such as "[MENTION]123[/MENTION]"
  TEXT_MODIFY: 51, // an edit of a text message: `Idx` the index of the message to change, `MsgNew` its new text, `Modifier` the user number of the editor (left out when the sender edits)
  MEDIA_CONF_START: 52, // a media conference started
  MEDIA_CONF_CLOSE: 53, // a media conference was closed
  CONF_JOIN: 54, // a user joined the conference
  CONF_LEAVE: 55, // a user left the conference
  HISTORY_REMOVED: 56, // the message history was removed completely
  REACTION: 57, // a reaction to a message
  TABLE: 58, // a table
  MULTILANG: 59, // a message with texts in several languages
  MEDIA_CONF_JOIN: 62, // a user entered the media conference; sent in conferences only
  MEDIA_CONF_LEAVE: 63, // a user left the media conference; sent in conferences only
  MEDIA_CALL_START: 64, // an attempt to start a private media call, recorded as such; the final result stays type 12
  BUNDLE_FILES: 66, // a bundle of files and folders
} as const;

/** The application that sent a message. */
export const msgClientType = {
  WIN32: 0,
  WEB: 1,
  MACOS: 2,
  LINUX: 3,
  ANDROID: 4,
} as const;

/** Login methods. */
export const loginStyle = {
  STANDARD: "0", // login and password
  AD: "1", // directory-service login and password
  NO_PASS: "2", // login only
  AD_TRANSPARENT: "3", // directory-service login and a directory-service token
} as const;

/** Whether a message was edited or deleted. */
export const msgMods = {
  NONE: 0,
  MODIFIED: 1,
  DELETED: 2,
} as const;

export const confType = {
  STANDARD: 1, // ordinary conference
  PASSWORD: 2, // closed by a password
  HIDDEN: 3, // hidden conference
} as const;

/** Where a message or other content is, such as the source and the targets of a forwarded message. */
export const whereType = {
  PRIVATE: 1,
  CONFERENCE: 2,
  FORUM: 3,
  KANBAN: 4,
  BBS: 5,
  BROADCAST: 6,
} as const;

/** Types of the notices from the developers of the client to its users. */
export const ntfType = {
  ANDROID_SETUP: 100, // a request to install the Android application
  COMMON: 101, // a built-in notice made locally
  LINUXMACWEB: 102, // a built-in notice for Linux, macOS and the web client
  UTP: 107, // a built-in notice about paid services
  GAME: 108, // a built-in notice about entertainment such as a quiz robot
  IOS_SETUP: 109, // a request to install the iOS application
} as const;
