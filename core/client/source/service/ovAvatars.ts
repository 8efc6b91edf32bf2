import { CMD } from "../../modules/cmd/cmd.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { pictureAddress } from "../../modules/ovtools/other/pictureData.ts";
import type { AvatarRow } from "./localTables.ts";
import { ovConst } from "./ovConst.ts";

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Called at each login, which may be to another server. */
    loadAllAvatars(): void;
    /** An element for the person's picture was drawn. It is filled, and kept up to date. */
    personDrawn(uin: number): void;
    /** Deletes all pictures. `cleared` is false if the stored ones could not be deleted. */
    clearAvatarsCache(done: (cleared: boolean) => void): void;
  }
}

/** The server's limit for one response. */
const maxPicturesPerRequest = 100;
/** One picture is used for all sizes: the largest one on a high-density screen needs this many pixels. */
const pictureSizePx = 112;

/**
 * Shows people's pictures. Views only give an element the class of its person; one CSS rule per person fills them all.
 * Pictures are loaded lazily for the people in view: from the local database, otherwise from the server.
 */
export function ovAvatars(root: RootScope): void {
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets.push(sheet);
  const shown = new Map<number, { checksum: number; rule: CSSStyleRule }>();
  const drawn = new Set<number>();
  const requested = new Set<number>();
  let server: unknown;

  const checksumOf = (uin: number) => root.$broadcast("getUserAvatarCRC", [uin])?.[0];

  function show({ UIN, CRC32, Data = "" }: AvatarRow): void {
    let rule = shown.get(UIN)?.rule;
    if (!rule) {
      const classes = ["small", "medium", "large"].map((size) => `.${size}ChatAvatar${UIN}`);
      const index = sheet.insertRule(`${classes} {}`, sheet.cssRules.length);
      rule = sheet.cssRules[index] as CSSStyleRule;
    }
    const address = pictureAddress(Data);
    rule.style.backgroundImage = address && `url("${address}")`;
    shown.set(UIN, { checksum: CRC32, rule });
  }

  function hide(uin: number): void {
    shown.get(uin)?.rule.style.removeProperty("background-image");
    shown.delete(uin);
  }

  function forget(): void {
    shown.clear();
    sheet.replaceSync("");
  }

  const updateDrawn = () => drawn.forEach(update);

  /** Updates the picture of a person in view if the user directory has another checksum. */
  function update(uin: number): void {
    if (!drawn.has(uin)) return;
    const checksum = checksumOf(uin);
    if (checksum === 0) hide(uin);
    else if (checksum && checksum !== shown.get(uin)?.checksum) request(uin);
  }

  function request(uin: number): void {
    if (!requested.size) queueMicrotask(() => void loadRequested());
    requested.add(uin);
  }

  /** Loads the requested pictures that are missing or outdated. */
  async function loadRequested(): Promise<void> {
    const isMissing = (uin: number) => !shown.has(uin) || shown.get(uin)?.checksum !== checksumOf(uin);
    const missing = [...requested].filter(isMissing);
    requested.clear();
    if (!missing.length) return;
    const { SessionID } = ovConst;
    const rows = (await root.dbConnect?.find("Avatars", missing).catch(logFailure)) ?? [];
    if (SessionID !== ovConst.SessionID) return;
    for (const row of rows) if (row.CRC32 === checksumOf(row.UIN)) show(row);
    const unknown = missing.filter(isMissing);
    for (let from = 0; from < unknown.length; from += maxPicturesPerRequest) {
      const uins = unknown.slice(from, from + maxPicturesPerRequest).join();
      root.SendCMDToServer([CMD.cs_get_user_avatars, SessionID, uins, pictureSizePx, pictureSizePx, onAvatars]);
    }
  }

  function onAvatars(avatars: AvatarRow[]): void {
    const pictures = avatars.filter(({ CRC32 }) => CRC32);
    if (!pictures.length) return;
    for (const picture of pictures) show(picture);
    root.dbConnect?.put("Avatars", pictures).catch(logFailure);
  }

  root.$on("loadAllAvatars", () => {
    // Another server uses the same numbers for other people.
    if (server !== ovConst.UserInfo.ServID) forget();
    server = ovConst.UserInfo.ServID;
    updateDrawn();
  });
  // The user directory handles this event first, so it is up to date here.
  root.$on("setAllUsersInfo", (_event, [users]) => {
    for (const { UIN } of users) update(UIN);
  });
  root.$on("personDrawn", (_event, [uin]) => {
    if (drawn.has(uin)) return;
    drawn.add(uin);
    update(uin);
  });
  root.$on("clearAvatarsCache", (_event, [done]) => {
    forget();
    if (root.dbConnect) {
      const failed = (error: Error) => {
        logFailure(error);
        done(false);
      };
      root.dbConnect.clear("Avatars").then(() => done(true), failed);
    } else done(false);
    updateDrawn();
  });
}

function logFailure({ message }: Error): void {
  console.error(`Stored pictures: ${message}`);
}
