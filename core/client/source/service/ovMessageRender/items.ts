/** What stands in a frame, one item below the other, and how an item is written as markup. */

import { personName, personPicture } from "../../../modules/ovtools/ovRenderer/authors.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type Markup, markup } from "../../ui/markup.ts";
import { colorOf } from "../../ui/person.ts";

/** What grouping needs to know of a message or notice, and its header shows. */
export interface Post {
  uin: number;
  name: string;
  /** "dd.mm.yyyy" and "hh:nn", local time. */
  date: string;
  time: string;
  /** Messages of one author join under one header; a notice, a call and the like stand alone. */
  joins: boolean;
  /** Stands alone and tells its author itself. */
  noHeader?: boolean;
  /** The dialog whose unread mark the header bears. */
  badge?: string | false;
}

export interface Item {
  post: Post;
  /** The whole element. It is asked for when it is placed, so that its marks are up to date. */
  draw(header: Markup | false): Markup;
  /** What can only be done with the element in its place. */
  placed?(node: HTMLElement): void;
}

export type Timed = Pick<ChatMessageRecord, "dtUTC"> & { dt?: string };

/** The time of a record as local fields: day, month, year, hour, minute, second, millisecond. */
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
    class="_messageUserName finger" uin="${uin}" style="--msg-name-user-color: ${colorOf(uin)}">${personName(name)}</span>${
      badge && markup`<span class="msgCircle msgBadge-${badge}"></span>`
    }</div></div>`;
}

/** Between the messages of two days, and above the first. */
export function drawDay(date: string): Markup {
  const day = ovService.formatDate(date, "d MMM ?yyyy").trim();
  return markup`<div class="daySeparator" title="${date}"><span>${day}</span></div>`;
}
