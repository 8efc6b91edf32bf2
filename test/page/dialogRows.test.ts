import assert from "node:assert/strict";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { DialogRows } from "../../core/client/source/components/dialogs/dialogRows.ts";
import { previewText } from "../../core/client/source/components/dialogs/preview.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import type { Conference, PrivateDialog } from "../../core/client/source/service/ovDialogsList/records.ts";

const ME = 1;
const [LEO, MAYA, TOM] = [2, 3, 4];
ovConst.UserInfo.UIN = ME;

const person = (UIN: number, more: Partial<PrivateDialog> = {}): PrivateDialog => ({
  UIN,
  DisplayName: `Person ${UIN}`,
  ChangeID: 1,
  onlineState: 0,
  IDMsgLast: 5,
  IDMsgGot: 5,
  IDMsgRead: 5,
  myMsg: { IDMyMsgGot: 5, IDMyMsgRead: 5 },
  dt: "01.02.2025.10.00.00",
  ...more,
});
const conference = (UID: number, more: Partial<Conference> = {}): Conference => ({
  UID,
  ConfName: `Conference ${UID}`,
  ConfTopic: "",
  ConfType: 1,
  State: 0,
  ConvID: 20,
  IDMsgGot: 20,
  IDMsgRead: 20,
  onlineCount: 3,
  ...more,
});

/** Returns the rows of Leo, Maya and Tom, whose dialog is open, and of the conferences 7 and 8. */
function panel(isSeen?: () => boolean): DialogRows {
  const rows = new DialogRows(isSeen);
  for (const uin of [TOM, MAYA, LEO]) rows.putPrivate(person(uin));
  for (const uid of [7, 8]) rows.putConference(conference(uid));
  rows.select(`dUIN-${TOM}`);
  return rows;
}

test("counts messages and marks, and moves dialogs with messages to the top", () => {
  const cases: [what: string, act: (rows: DialogRows) => void, badges: Record<string, number>, first?: string][] = [
    ["a message", (rows) => rows.count({ UINFrom: MAYA, UINTo: ME, MsgCut: "hi" }), { "dUIN-3": 1 }, "dUIN-3"],
    ["one in the open dialog", (rows) => rows.count({ UINFrom: TOM, UINTo: ME }), {}, "dUIN-4"],
    ["an own one from another device", (rows) => rows.count({ UINFrom: ME, UINTo: MAYA, Speaker: ME }), {}, "dUIN-3"],
    ["one that the list has counted", (rows) => rows.count({ UINFrom: MAYA }, true), {}, "dUIN-3"],
    ["one from a stranger without a row", (rows) => rows.count({ UINFrom: 99 }), {}, "dUIN-2"],
    ["one in a conference", (rows) => rows.count({ UID: 8, UIN: LEO }), { "dUID-8": 1 }],
    [
      "half a conference read elsewhere",
      (rows) => rows.count({ UID: 7, IDMsgLast: 20, IDMsgRead: 17 }),
      { "dUID-7": 3 },
    ],
    ["a list that came anew", (rows) => rows.putPrivate(person(LEO, { IDMsgLast: 9 })), { "dUIN-2": 4 }],
  ];
  for (const [what, act, badges, first = "dUIN-2"] of cases) {
    const rows = panel();
    act(rows);
    const waiting = [...rows.privates, ...rows.conferences].filter(({ Badge }) => Badge > 0);
    assert.deepEqual(Object.fromEntries(waiting.map(({ id, Badge }) => [id, Badge])), badges, what);
    assert.equal(rows.privates[0]?.id, first, what);
  }
  const unseen = panel(() => false);
  unseen.count({ UINFrom: TOM, UINTo: ME });
  assert.equal(unseen.privates[0]?.Badge, 1, "nobody sees the open dialog");
});

test("sorts conferences and dialogs by their newest message", () => {
  const rows = new DialogRows();
  rows.putConference(conference(1));
  rows.putConference(conference(2, { dtUTCLastMsg: "01.02.2025.10.00.00" }));
  rows.putConference(conference(3, { dtUTCLastMsg: "31.01.2025.10.00.00.500" }));
  assert.deepEqual(
    rows.conferences.map(({ UID }) => UID),
    [2, 3, 1],
  );
  rows.putPrivate(person(LEO, { dt: "03.02.2025.10.00.00" }));
  rows.putPrivate(person(TOM));
  rows.putPrivate(person(MAYA, { IDMsgRead: 1 }));
  rows.putPrivate(person(5, { dt: ovConst.neverDate }));
  rows.sortPrivates();
  assert.deepEqual(
    rows.privates.map(({ UIN }) => UIN),
    [LEO, MAYA, TOM, 5],
  );
});

test("adds no row for people without a dialog who come online", () => {
  const rows = panel();
  rows.changePrivate(99, { onlineState: 0 });
  rows.takeStates(
    new Map([
      [99, 0],
      [LEO, 2],
    ]),
  );
  assert.deepEqual(
    rows.privates.map(({ UIN, onlineState }) => [UIN, onlineState]),
    [
      [LEO, 2],
      [MAYA, -1],
      [TOM, -1],
    ],
  );
});

test("shows the newest message in the list without formatting characters", () => {
  const { FORMATTED_TEXT, TEXT } = CMD.msgType;
  const cases = [
    [TEXT, "Tea <b>\r\n😀 & cake", "Tea <b>\n😀 & cake"],
    [
      TEXT,
      "\u0002>3\u0003Olena\u0002 look: \u0002Ahttp://a.com\u0003Plan\u0002, \u0002F#B\u0003now",
      "@Olena look: Plan, now",
    ],
    [FORMATTED_TEXT, "[p=center][font color=red]Lunch[/font] at [font col", "Lunch at"],
    [TEXT, "half an emoji\ud83d", "half an emoji"],
    [TEXT, "", "..."],
  ] as const;
  for (const [type, cut, shown] of cases) assert.equal(previewText(type, cut), shown);
});
