/** The tables of the page's own database. Whoever changes them raises the version: tables that are new are then made. */
export const version = 6;

export interface UserRow {
  UIN: number;
  DisplayName: string;
  /** Checksum of the picture, 0 without one. */
  Avatar: number;
  Sex: number;
  /** -1 for a deleted user. */
  ChangeID: number;
  TeamLead: boolean;
}

/** The members of a conference, as of the checksum that the server gives their list. */
export interface MembersRow {
  UID: number;
  CRC32: number;
  /** User numbers joined by ",". */
  UINS: string;
}

export interface AvatarRow {
  UIN: number;
  /** Checksum of the picture, 0 without one. */
  CRC32: number;
  /** A JPEG as base64. */
  Data?: string;
  Width?: number;
  Height?: number;
}

/** A notice of the client's maker. Users of one computer have their own rows, which differ in their `id`, too. */
export interface NoticeRow {
  id: number;
  uin_owner: number;
  /** One of `ntfType`. */
  MsgType: number;
  /** By language: "EN", "RU", "UA". */
  MsgTitleJSON: Record<string, string>;
  /** Markup. */
  MsgBodyJSON: Record<string, string>;
  LockLang: string;
  ForUsers: number;
  ForApp: string;
  OnlyForVer: string;
  Actual: boolean;
  Viewed: boolean;
}

export interface LocalTables {
  Users: UserRow;
  ConfUINs: MembersRow;
  Avatars: AvatarRow;
  Notifications: NoticeRow;
}
export type TableName = keyof LocalTables;

/**
 * Reading an entry of the database takes its time whether it holds a user or a thousand, and at a login all users are
 * read. So these lie in a fixed number of blocks; the rows of the other tables have an entry each.
 */
export const tables: { [T in TableName]: { key: keyof LocalTables[T]; blocks: number } } = {
  Users: { key: "UIN", blocks: 64 },
  ConfUINs: { key: "UID", blocks: Number.POSITIVE_INFINITY },
  Avatars: { key: "UIN", blocks: Number.POSITIVE_INFINITY },
  Notifications: { key: "id", blocks: Number.POSITIVE_INFINITY },
};
