import { CMD } from "../../modules/cmd/cmd.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { pictureAddress } from "../../modules/ovtools/other/pictureData.ts";
import type { AvatarRow } from "./localTables.ts";
import { ovConst } from "./ovConst.ts";

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Another login: the pictures may be those of another server. */
    loadAllAvatars(): void;
    /** A spot for the person's picture is drawn: it is filled, and kept up to date, if the person has a picture. */
    personDrawn(uin: number): void;
    /** Forgets all pictures; false when the stored ones are still there. */
    clearAvatarsCache(done: (cleared: boolean) => void): void;
  }
}

/** So many pictures come in one answer. */
const mostPictures = 100;
/** One picture serves spots of all sizes: so many pixels as the largest has on a screen of high density. */
const pictureSize = 112;

/**
 * People's pictures. Views only give a picture's spot the class of its person; a style rule for each person brings the
 * picture to all these spots. Only who is drawn is looked up: in the local database, then on the server.
 */
export function ovAvatars(root: RootScope): void {
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets.push(sheet);
  const shown = new Map<number, { sum: number; rule: CSSStyleRule }>();
  const drawn = new Set<number>();
  const wanted = new Set<number>();
  let server: unknown;

  const sumOf = (uin: number) => root.$broadcast("getUserAvatarCRC", [uin])?.[0];

  function show({ UIN, CRC32, Data = "" }: AvatarRow): void {
    let rule = shown.get(UIN)?.rule;
    if (!rule) {
      const classes = ["small", "medium", "large"].map((size) => `.${size}ChatAvatar${UIN}`);
      const index = sheet.insertRule(`${classes} {}`, sheet.cssRules.length);
      rule = sheet.cssRules[index] as CSSStyleRule;
    }
    const address = pictureAddress(Data);
    rule.style.backgroundImage = address && `url("${address}")`;
    shown.set(UIN, { sum: CRC32, rule });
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

  /** Brings the picture of a drawn person to what the directory knows. */
  function update(uin: number): void {
    if (!drawn.has(uin)) return;
    const sum = sumOf(uin);
    if (sum === 0) hide(uin);
    else if (sum && sum !== shown.get(uin)?.sum) want(uin);
  }

  function want(uin: number): void {
    if (!wanted.size) queueMicrotask(() => void findWanted());
    wanted.add(uin);
  }

  /** Brings the pictures that aren't shown as they are now. */
  async function findWanted(): Promise<void> {
    const isMissing = (uin: number) => !shown.has(uin) || shown.get(uin)?.sum !== sumOf(uin);
    const missing = [...wanted].filter(isMissing);
    wanted.clear();
    if (!missing.length) return;
    const { SessionID } = ovConst;
    const rows = (await root.dbConnect?.find("Avatars", missing).catch(logFailure)) ?? [];
    if (SessionID !== ovConst.SessionID) return;
    for (const row of rows) if (row.CRC32 === sumOf(row.UIN)) show(row);
    const unknown = missing.filter(isMissing);
    for (let from = 0; from < unknown.length; from += mostPictures) {
      const uins = unknown.slice(from, from + mostPictures).join();
      root.SendCMDToServer([CMD.cs_get_user_avatars, SessionID, uins, pictureSize, pictureSize, take]);
    }
  }

  function take(avatars: AvatarRow[]): void {
    const pictures = avatars.filter(({ CRC32 }) => CRC32);
    if (!pictures.length) return;
    for (const picture of pictures) show(picture);
    root.dbConnect?.put("Avatars", pictures).catch(logFailure);
  }

  root.$on("loadAllAvatars", () => {
    // Another server gives the same numbers to other people.
    if (server !== ovConst.UserInfo.ServID) forget();
    server = ovConst.UserInfo.ServID;
    updateDrawn();
  });
  // The directory, created before, has taken the news by now.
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
