/** Draws images, audio, video and other files in messages. Their content comes from the server's file service. */

import { ovConst } from "../../../source/service/ovConst.ts";
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { text } from "../../../source/ui/texts.ts";
import { CMD } from "../../cmd/cmd.ts";
import { countsOf, drawBundleFiles } from "../files/ovBundleFilesWriter.ts";
import { buildMediaPlayer } from "../ovMediaPlayer/index.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type DrawContext, type Drawer, markupText, unreadable } from "./drawing.ts";
import {
  type BundleFilesRecord,
  type FileMessageBody,
  readBundle,
  readFileBody,
  readFileLines,
  readImageLines,
} from "./messageBodies.ts";

const shownName = (path: string): string => ovService.readableFileName(ovService.extractFileName(path));

const quoteSize = { x: 160, y: 100, xy: "200x200" };

export const drawPicture: Drawer = ({ Msg, MsgType }, context) => {
  const file = readFileBody(Msg) ?? readImageLines(Msg);
  if (!file.Hash) throw new Error("A picture without a file");
  return {
    html: markup`${picture(file, context)}${file.Desc && copyButton(file.Desc)}`,
    notifyText: markupText("preview.imagePosted"),
    isBlock: true,
    // Only for photos and drawings: a picture of a spreadsheet would be unreadable at this size.
    ...(MsgType === CMD.msgType.IMAGE_NEW && { quote: () => picture(file, context, quoteSize) }),
  };
};

/**
 * The addresses of link and image are only set when the message is about to scroll into view. Until then its space is
 * reserved.
 */
function picture(file: FileMessageBody, { msgIdx, uin }: DrawContext, limits = thumbLimits()): Markup {
  const { Hash, FileName, UTCWriteTime } = file;
  const key = `${Hash}${msgIdx}`;
  const size = scaleToFit(file.Resolution, limits);
  const dimensions = size && markup` width="${size.x}" height="${size.y}"`;
  return markup`<a id="link_${key}" class="chatImage" role="link" target="_blank"><img id="img_${key}"${dimensions} decoding="async"
    alt="${shownName(FileName)}" hash="${Hash}" fileName="${FileName}" dt="${UTCWriteTime}"
    msgIdx="${msgIdx}" uin="${uin}"></a>`;
}

type Size = { x: number; y: number };

export function thumbLimits(): Size & { xy: string } {
  const { imageSize, ClientSettings } = ovConst;
  return imageSize[ClientSettings.SysEventsImagesThumbsSize] ?? { x: 200, y: 200, xy: "200x200" };
}

/** Scales by the longer side, and never enlarges. */
function scaleToFit(resolution: string, limits: Size): Size | undefined {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(resolution) ?? [];
  const [x, y] = [Number(width), Number(height)];
  if (!x || !y) return undefined;
  const scale = x > y ? Math.min(1, limits.x / x) : Math.min(1, limits.y / y);
  return { x: Math.max(1, Math.round(x * scale)), y: Math.max(1, Math.round(y * scale)) };
}

function copyButton(content: string): Markup {
  return markup` <i class="fa finger fa-clipboard copyTextBtn" title="${text("message.copyText")}" txt="${content}"></i>`;
}

const audioExtensions = new Set(["aac", "mp3", "ogg", "wav", "flac", "m4a"]);
const videoExtensions = new Set(["mpg", "mp4", "avi", "mkv", "webm", "mov"]);

export const drawFile: Drawer = ({ Msg, MsgType }, context) => {
  const file = MsgType === CMD.msgType.FILE ? readFileLines(Msg) : readFileBody(Msg);
  const name = ovService.extractFileName(file?.FileName || Msg);
  const quote = () => markup`${shownName(name)}`;
  if (!file?.Hash) return { ...unreadable(Msg), quote };
  const kind = ovService.extractFileExtension(name);
  const tag = audioExtensions.has(kind) ? "audio" : videoExtensions.has(kind) && "video";
  return {
    html: tag
      ? markup`${fileLine(file, context)}${player(tag, file, context)}`
      : fileLine(file, context, fileButtons()),
    notifyText: fileText(shownName(name)),
    isBlock: true,
    quote,
  };
};

export const drawSound: Drawer = ({ Msg }, context) => drawMedia("audio", Msg, context);
export const drawFilm: Drawer = ({ Msg }, context) => drawMedia("video", Msg, context);

function drawMedia(tag: "audio" | "video", message: string, context: DrawContext): ReturnType<Drawer> {
  const file = readFileBody(message);
  if (!file?.Hash) throw new Error("A recording without a file");
  const notifyText = fileText(shownName(file.FileName));
  return { html: player(tag, file, context), notifyText, isBlock: true };
}

function fileText(name: string): Markup {
  return markupText("preview.file", name);
}

function player(kind: "audio" | "video", file: FileMessageBody, { msgIdx, nick, uin }: DrawContext): Markup {
  const { Hash: hash, FileName, Duration: duration, RemoveAfterListening: removeAfterListening } = file;
  const name = ovService.extractFileName(FileName);
  const href = ovService.withoutSid(ovService.getFileDownloadUrl(hash, name));
  const about = { hash, name, msgIdx, duration, removeAfterListening, nick, uin };
  // The volume slider opens to the left: above the first message there would be no space for it.
  return buildMediaPlayer({ kind, href, ...about, width: 450, volumePosition: "left" });
}

/** Maps file extensions to classes of the icon font. */
const icons: Record<string, string> = {
  pdf: "fa-file-pdf-o",
  doc: "fa-file-word-o",
  docx: "fa-file-word-o",
  odt: "fa-file-word-o",
  xls: "fa-file-excel-o",
  xlsx: "fa-file-excel-o",
  ods: "fa-file-excel-o",
  csv: "fa-file-excel-o",
  ppt: "fa-file-powerpoint-o",
  pptx: "fa-file-powerpoint-o",
  txt: "fa-file-text-o",
  md: "fa-file-text-o",
  log: "fa-file-text-o",
  zip: "fa-file-archive-o",
  rar: "fa-file-archive-o",
  "7z": "fa-file-archive-o",
  gz: "fa-file-archive-o",
  png: "fa-file-image-o",
  jpg: "fa-file-image-o",
  jpeg: "fa-file-image-o",
  gif: "fa-file-image-o",
};

/** Buttons to download a file and to show it in its folder. A player has its own download button. */
function fileButtons(): Markup {
  return markup`<i class="fa fa-download downloadFile" title="${markupText("download")}"></i><i
    class="fa fa-folder-open-o openInFolder" title="${markupText("files.showInFolder")}"></i>`;
}

function fileLine(file: FileMessageBody, { msgIdx, nick, uin }: DrawContext, buttons?: Markup): Markup {
  const { Hash, FileName, UTCWriteTime, Size } = file;
  const name = ovService.extractFileName(FileName);
  const kind = ovService.extractFileExtension(name);
  const icon = audioExtensions.has(kind)
    ? "fa-file-audio-o"
    : videoExtensions.has(kind)
      ? "fa-file-video-o"
      : icons[kind];
  return markup`<span class="ov-file"><i class="fa ${icon ?? "fa-file-o"}"></i><a id="link_${Hash}${msgIdx}"
    class="fileLink openOrDownloadFile" hash="${Hash}" filepath="${FileName}" filedt="${UTCWriteTime}"
    filesize="${Size}" nick="${nick}" uin="${uin}">${shownName(name)}</a><span>${ovService.formatFileSize(Size)}</span>${buttons}</span>`;
}

/** BUNDLE_FILES: files and folders that were sent together. */
export const drawBundle: Drawer = ({ Msg }, context) => {
  const bundle = readBundle(Msg);
  if (!bundle?.Files) throw new Error("A bundle without files");
  const html = drawBundleFiles(bundle, context);
  return { html, notifyText: countsOf(bundle), isBlock: true, header: "own", quote: () => bundleSummary(bundle) };
};

const maxShownFiles = 4;

function bundleSummary(bundle: BundleFilesRecord): Markup {
  const files = bundle.Files ?? [];
  const names = files.slice(0, maxShownFiles).map(({ Name }) => shownName(Name));
  if (files.length > maxShownFiles) names.push("…");
  const icon = markup`<i class="fa fa-folder-open-o"></i>`;
  return markup`<span class="ov-file">${icon}<b>${countsOf(bundle)}</b><span>${names.join(", ")}</span></span>`;
}
