import type { Numeric } from "../../modules/cmd/channelRecords.ts";
import { CMD } from "../../modules/cmd/cmd.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { AvatarRow } from "./localTables.ts";
import { ovConst } from "./ovConst.ts";
import { type Numbers, numbersOf } from "./ovUsersSmallInfo/index.ts";

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Takes the pictures that were stored for this server. */
    loadAllAvatars(): void;
    /** Shows the users' pictures wherever their class stands, now and later. */
    showAvatars(uins: Numbers): void;
    /** A spot for the person's picture is drawn: it is filled, and kept up to date, if the person has a picture. */
    personDrawn(uin: number): void;
    /** Forgets all pictures; false when the stored ones are still there. */
    clearAvatarsCache(done: (cleared: boolean) => void): void;
  }
}

declare module "../../modules/ovtools/other/commands.ts" {
  interface ServerAnswers {
    [CMD.cs_get_user_avatars]: SentAvatar[];
  }
}

/** The numbers may come as texts. */
type SentAvatar = Pick<AvatarRow, "Data"> & { UIN: Numeric; CRC32: Numeric };

/** One picture serves spots of all sizes: so many pixels as the largest has on a screen of high density. */
const pictureSize = 112;

/**
 * People's pictures. Views only give a picture's spot the class of its person; a style rule for each person brings the
 * picture to all these spots.
 */
export function ovAvatars(root: RootScope): void {
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets.push(sheet);
  const shown = new Map<number, { sum: number; rule: CSSStyleRule }>();
  const drawn = new Set<number>();
  const wanted = new Set<number>();
  let loading = Promise.resolve();
  let server: unknown;

  const sumOf = (uin: number) => root.$broadcast("getUserAvatarCRC", [uin])?.[0];

  function show({ UIN, CRC32, Data = "" }: AvatarRow): void {
    const uin = Number(UIN);
    let rule = shown.get(uin)?.rule;
    if (!rule) {
      const classes = ["small", "medium", "large"].map((size) => `.${size}ChatAvatar${uin}`);
      const index = sheet.insertRule(`${classes} {}`, sheet.cssRules.length);
      rule = sheet.cssRules[index] as CSSStyleRule;
    }
    const address = `data:image/jpeg;base64,${Data.replace(/\s/g, "")}`;
    rule.style.backgroundImage = `url(${JSON.stringify(address)})`;
    shown.set(uin, { sum: CRC32, rule });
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

  async function load(): Promise<void> {
    // Another server gives the same numbers to other people.
    if (server !== ovConst.UserInfo.ServID) forget();
    server = ovConst.UserInfo.ServID;
    const rows = (await root.dbConnect?.all("Avatars")) ?? [];
    for (const row of rows) if (row.CRC32 === sumOf(row.UIN)) show(row);
    console.log(`Avatars loaded: ${rows.length}`);
  }

  /** Brings the picture of a drawn person to what the directory knows. */
  function update(uin: number): void {
    if (!drawn.has(uin)) return;
    const sum = sumOf(uin);
    if (sum === 0) hide(uin);
    else if (sum && sum !== shown.get(uin)?.sum) want(uin);
  }

  function want(uin: number): void {
    if (!wanted.size) void loading.then(fetchWanted);
    wanted.add(uin);
  }

  /** Asks for all at once whose picture isn't shown as it is now. */
  function fetchWanted(): void {
    const missing = [...wanted].filter((uin) => !shown.has(uin) || shown.get(uin)?.sum !== sumOf(uin));
    wanted.clear();
    if (!missing.length) return;
    const { SessionID } = ovConst;
    root.SendCMDToServer([CMD.cs_get_user_avatars, SessionID, missing.join(), pictureSize, pictureSize, take]);
  }

  function take(avatars: SentAvatar[]): void {
    const pictures = avatars
      .map((avatar) => ({ ...avatar, UIN: Number(avatar.UIN), CRC32: Number(avatar.CRC32) }))
      .filter(({ CRC32 }) => CRC32);
    if (!pictures.length) return;
    for (const picture of pictures) show(picture);
    root.dbConnect?.put("Avatars", pictures).catch(logFailure);
  }

  root.$on("loadAllAvatars", () => {
    loading = load().catch(logFailure);
    updateDrawn();
  });
  // The directory, created before, has taken the news by now.
  root.$on("setAllUsersInfo", (_event, [users]) => {
    if (Array.isArray(users)) for (const { UIN } of users) update(Number(UIN));
  });
  root.$on("personDrawn", (_event, [uin]) => {
    if (drawn.has(uin)) return;
    drawn.add(uin);
    update(uin);
  });
  root.$on("showAvatars", (_event, [uins]) => {
    for (const uin of numbersOf(uins)) {
      if (uin === 0) continue;
      drawn.add(uin);
      want(uin);
    }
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
