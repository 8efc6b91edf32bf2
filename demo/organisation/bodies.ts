import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { FileStore } from "../files.ts";
import { utcText } from "../wire.ts";

const { msgType } = CMD;

export interface PostedMessage {
  author: number;
  idx: number;
  type: number;
  text: string;
  time: number;
}

/** What the body of a message may refer to. */
export interface MessageContext {
  files: FileStore;
  time: number;
  /** Earlier messages, the latest last. */
  before: PostedMessage[];
  uin: (login: string) => number;
}

export type Body = (context: MessageContext) => Promise<[type: number, text: string]> | [type: number, text: string];

const json = (type: number, body: object): [number, string] => [type, JSON.stringify(body)];

/** A reply to the message that is `back` places before it. */
export const reply = (back: number, text: string): Body => {
  return ({ before }) => {
    const original = before.at(-back);
    if (!original) throw new Error(`nothing was said ${back} messages before "${text}"`);
    const { author: UIN, text: Msg, idx: Idx, type: MsgType } = original;
    const Original = { UIN, Msg, Idx, MsgType, dtUTC: utcText(original.time) };
    return json(msgType.REPLY, { Original, Reply: { Msg: text, MsgType: msgType.TEXT } });
  };
};

/** Formats a time as clients do for files: milliseconds of the day, a dot, and the days since the year 1 plus one. */
function fileStamp(time: number): string {
  const day = 86_400_000;
  return `${time % day}.${Math.floor(time / day) + 719_163}`;
}

/** A picture of 640 by 400 pixels. */
export const picture = (name: string, content: () => Buffer, caption = ""): Body => {
  return async ({ files, time }) => {
    const { hash, size } = await files.add(name, content());
    const file = { Hash: hash, FileName: name, UTCWriteTime: fileStamp(time), Size: size };
    return json(msgType.IMAGE_NEW, { ...file, Resolution: "640x400", Desc: caption });
  };
};

export const file = (name: string, content: string): Body => {
  return async ({ files, time }) => {
    const { hash, size } = await files.add(name, Buffer.from(content));
    const Resolution = "-";
    return json(msgType.FILE_NEW, {
      Hash: hash,
      FileName: name,
      UTCWriteTime: fileStamp(time),
      Size: size,
      Resolution,
      Desc: "",
    });
  };
};

/** A folder with its content, by the paths of the files. */
export const folder = (content: Record<string, string | Buffer>): Body => {
  return async ({ files, time }) => {
    const items = [];
    const folders = new Set<string>();
    for (const [path, data] of Object.entries(content)) {
      const [Name = "", ...above] = path.split("/").reverse();
      const Path = above.reverse().join("/");
      for (const depth of above.keys()) folders.add(above.slice(0, depth + 1).join("/"));
      const { hash, size } = await files.add(Name, Buffer.from(data));
      const facts = { Name, Path, Size: size, Hash: hash, LastWriteTimeUTC: fileStamp(time), HasDirectory: true };
      items.push({ ItemID: `file-${items.length}`.padEnd(12, "-"), ...facts });
    }
    const TotalBytes = items.reduce((sum, { Size }) => sum + Size, 0);
    const counts = { OriginalFileCount: items.length, FolderCount: folders.size, FailedFileCount: 0 };
    const Folders = [...folders].map((Path, index) => {
      const ItemID = `folder-${index}`.padEnd(12, "-");
      return { ItemID, Name: Path.slice(Path.lastIndexOf("/") + 1), Path, Attributes: 16 };
    });
    const totals = { TotalFiles: items.length, TotalFolders: folders.size, TotalSize: TotalBytes };
    const BundleID = `demo-${time}`.padEnd(32, "-");
    return json(msgType.BUNDLE_FILES, {
      BundleID,
      Caption: "",
      TotalBytes,
      ...counts,
      Files: items,
      Folders,
      ...totals,
    });
  };
};

export const film = (name: string, content: () => Buffer, seconds: number): Body => {
  return async ({ files }) => {
    const { hash, size } = await files.add(name, content());
    return json(msgType.VIDEO, { Hash: hash, FileName: name, Size: size, Duration: seconds });
  };
};

export const code =
  (text: string): Body =>
  () =>
    json(msgType.SOURCE_CODE, { Msg: text, Lang: "JavaScript" });
export const styled =
  (text: string): Body =>
  () => [msgType.FORMATTED_TEXT, text];
export const qrCode =
  (data: string): Body =>
  () =>
    json(msgType.BARCODE, { Format: "QR_CODE", Data: data });

/** A table from rows of cells. The first row is the header. */
export const table = (rows: string[][]): Body => {
  const cell = (text: string, Row: number, Col: number) => ({
    Row,
    Col,
    Text: Row ? text : `[font style=b]${text}[/font]`,
    ...(Row ? {} : { Color: "#eef3f6" }),
  });
  const Cells = rows.flatMap((row, Row) => row.map((text, Col) => cell(text, Row, Col)));
  return () =>
    json(msgType.TABLE, { Rows: rows.length, Cols: rows[0]?.length ?? 0, Cells, CellBorderColor: "#c9d2da" });
};

/** A call with its duration in seconds. A negative one wasn't answered. */
export const call = (from: string, to: string, seconds: number): Body => {
  return ({ uin }) =>
    json(msgType.MEDIA_CALL, {
      UINFrom: uin(from),
      UINTo: uin(to),
      Duration: seconds,
      State: seconds < 0 ? 6 : 9,
      Type: 0,
      ErrorNum: 0,
      ErrorDesc: "",
    });
};

/** A text that begins with a mention of a person. */
export const calling = (login: string, name: string, text: string): Body => {
  return ({ uin }) => [msgType.TEXT, `\u0002>${uin(login)}\u0003${name}\u0002 ${text}`];
};

/** A melody as an audio file. Each note has a frequency in hertz (0 is a rest) and a duration in seconds. */
export const tune = (name: string, notes: [pitch: number, length: number][]): Body => {
  return async ({ files }) => {
    const rate = 8000;
    const samples = notes.flatMap(([pitch, length]) =>
      Array.from({ length: Math.round(length * rate) }, (_, n) => {
        const fading = Math.exp((-4 * n) / (length * rate)) * Math.min(1, n / 80);
        return 128 + Math.round(90 * fading * Math.sin((2 * Math.PI * pitch * n) / rate));
      }),
    );
    const header = Buffer.alloc(44);
    header.write("RIFF", 0);
    header.writeUInt32LE(36 + samples.length, 4);
    header.write("WAVEfmt ", 8);
    header.writeUInt32LE(16, 16);
    for (const [place, value] of [
      [20, 1],
      [22, 1],
      [32, 1],
      [34, 8],
    ] as const) {
      header.writeUInt16LE(value, place);
    }
    header.writeUInt32LE(rate, 24);
    header.writeUInt32LE(rate, 28);
    header.write("data", 36);
    header.writeUInt32LE(samples.length, 40);
    const { hash, size } = await files.add(name, Buffer.concat([header, Buffer.from(samples)]));
    const Duration = Math.round(samples.length / rate);
    return json(msgType.AUDIO, { Hash: hash, FileName: name, Size: size, Duration });
  };
};
