/** The version of the tables below. Increase it when adding or removing one. */
export const version = 6;

export interface UserRow {
  UIN: number;
  DisplayName: string;
  /** The checksum of the picture, or 0 without one. */
  Avatar: number;
  Sex: number;
  /** -1 for a deleted user. */
  ChangeID: number;
  TeamLead: boolean;
}

/** The members of a conference, valid as long as the server reports the same checksum. */
export interface MembersRow {
  UID: number;
  CRC32: number;
  /** User numbers, separated by ",". */
  UINS: string;
}

export interface AvatarRow {
  UIN: number;
  /** The checksum of the picture, or 0 without one. */
  CRC32: number;
  /** A JPEG as base64. */
  Data?: string;
  Width?: number;
  Height?: number;
}

/** A notice from the vendor of the client. Each user of the computer has their own rows, with different `id`s. */
export interface NoticeRow {
  id: number;
  uin_owner: number;
  /** One of `ntfType`. */
  MsgType: number;
  /** By language: "EN", "RU", "UA". */
  MsgTitleJSON: Record<string, string>;
  /** HTML, by language. */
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
 * The rows of a table are spread over this many entries. Reading an entry takes the same time for one user as for a
 * thousand, and a login reads all users, so they are stored in a few blocks. The other tables have one entry per row.
 */
export const tables: { [T in TableName]: { key: keyof LocalTables[T]; blocks: number } } = {
  Users: { key: "UIN", blocks: 64 },
  ConfUINs: { key: "UID", blocks: Number.POSITIVE_INFINITY },
  Avatars: { key: "UIN", blocks: Number.POSITIVE_INFINITY },
  Notifications: { key: "id", blocks: Number.POSITIVE_INFINITY },
};
