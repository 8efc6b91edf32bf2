/** The items of a frame (messages and notices), and their markup. */

import { personName, personPicture } from "../../../modules/ovtools/ovRenderer/authors.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type Markup, markup } from "../../ui/markup.ts";
import { colorOf } from "../../ui/person.ts";

/** The data of an item that grouping and the header need. */
export interface Post {
  uin: number;
  name: string;
  /** "dd.mm.yyyy" and "hh:nn", local time. */
  date: string;
  time: string;
  /** Whether it can share a header with other messages of its author. Notices, calls and the like can't. */
  joins: boolean;
  /** Never has a header, since it names its author itself. */
  noHeader?: boolean;
  /** The dialog whose unread badge the header shows. */
  badge?: string | false;
}

export interface Item {
  post: Post;
  /**
   * Returns the whole element as markup. Called only when it is inserted, so that its delivery marks are up to date.
   */
  draw(header: Markup | false): Markup;
  /** Called once the element is in the page. */
  onInserted?(node: HTMLElement): void;
}

export type Timed = Pick<ChatMessageRecord, "dtUTC"> & { dt?: string };

/** Returns the local time of a record as seven fields: day, month, year, hour, minute, second, millisecond. */
export function timeFields({ dt, dtUTC }: Timed): string[] {
  const time = dt || ovService.utcTime(dtUTC ?? new Date());
  return [...time.split("."), "000"].slice(0, 7);
}

export function dateAndTime(record: Timed): Pick<Post, "date" | "time"> {
  const [day, month, year, hour, minute] = timeFields(record);
  return { date: `${day}.${month}.${year}`, time: `${hour}:${minute}` };
}

export function drawTime({ date, time }: Pick<Post, "date" | "time">): Markup {
  return markup`<time class="messageTime" title="${date} ${time}">${time}</time>`;
}

export function drawHeader({ uin, name, badge }: Post): Markup {
  return markup`<div class="grayBorderTop"><div class="messageUserName" uin="${uin}">${personPicture({ uin, name })}<span
    class="_messageUserName ov-cut finger" uin="${uin}" style="--msg-name-user-color: ${colorOf(uin)}">${personName(name)}</span>${
      badge && markup`<span class="msgCircle msgBadge-${badge}"></span>`
    }</div></div>`;
}

/** The date above the first message of each day. */
export function drawDay(date: string): Markup {
  const day = ovService.formatDate(date, "d MMM ?yyyy").trim();
  return markup`<div class="daySeparator" title="${date}"><span>${day}</span></div>`;
}
