import assert from "node:assert/strict";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { ChatMessageRecord } from "../../core/client/modules/ovtools/ovRenderer/messageRecord.ts";
import { changeLayout } from "../../core/client/source/components/chatFrame/keyboardLayouts.ts";
import { SentTextHistory } from "../../core/client/source/components/chatFrame/sentTextHistory.ts";
import { createBody, createReplyBody } from "../../core/client/source/service/outbox/outgoingBody.ts";

const { ANY_LINK, FORWARD, IMAGE_NEW, REPLY, TEXT } = CMD.msgType;

test("converts text typed in the wrong keyboard layout", () => {
  const cases = [
    ["ghbdtn", "ru", "привет"],
    ["привет", "ru", "ghbdtn"],
    ["привет", "en", "ghbdtn"],
    ["s] '", "uk", "ії є"],
    ["ії 5", "uk", "ії 5"],
    ["hello", "en", "hello"],
  ] as const;
  for (const [typed, language, meant] of cases) assert.equal(changeLayout(typed, language), meant);
});

test("sends only a lone address as a link", () => {
  assert.deepEqual(createBody("HTTPS://Example.com/a"), {
    Msg: '{"Link":"HTTPS://Example.com/a","Desc":"HTTPS://Example.com/a"}',
    MsgType: ANY_LINK,
  });
  assert.deepEqual(createBody("see\nhttps://example.com"), { Msg: "see\r\nhttps://example.com", MsgType: TEXT });
});

test("quotes the text and the time of a message, in any time zone", () => {
  process.env.TZ = "Europe/Kyiv";
  const message = { Idx: 7, UINFrom: 2, UINTo: 1, dt: "01.07.2026.15.30.00.000", dtUTC: "01.07.2026.15.30.00.000" };
  const quote = (fields: Partial<ChatMessageRecord>, isConference = false) =>
    JSON.parse(
      createReplyBody({ ...message, ...fields, ...(isConference && { UID: 3 }) } as ChatMessageRecord, "Yes").Msg,
    ).Original;
  const dtUTC = "01.07.2026.12.30.00.000";

  const answer = JSON.stringify({ Original: { Msg: "?", MsgType: TEXT }, Reply: { Msg: "Six", MsgType: TEXT } });
  assert.deepEqual(quote({ Msg: answer, MsgType: REPLY }), { UIN: 2, Msg: "Six", Idx: 7, MsgType: TEXT, dtUTC });
  const inConference = quote({ Msg: answer, MsgType: REPLY, dtUTC }, true);
  assert.deepEqual(inConference, { UIN: 2, Msg: answer, Idx: 7, MsgType: REPLY, dtUTC });
  let last = { ...message, dtUTC, UID: 3, Msg: "?", MsgType: TEXT } as ChatMessageRecord;
  for (let answers = 0; answers < 20; answers++) last = { ...last, ...createReplyBody(last, "Six") };
  assert.ok(last.Msg.length < 1000, `${last.Msg.length} characters`);

  const Original = { MsgType: IMAGE_NEW, Msg: "{}", Idx: 3 };
  const forward = JSON.stringify({ Schema: 1, AuthorUIN: 5, SourcePlace: 1, SourceID: 5, Original });
  assert.deepEqual(quote({ Msg: forward, MsgType: FORWARD }), { UIN: 5, Msg: "{}", Idx: 7, MsgType: IMAGE_NEW, dtUTC });
});

test("recalls sent texts one after the other", () => {
  const texts = new SentTextHistory();
  for (const text of ["1", "2", "3", "4", "5", "6", "3"]) texts.add("UIN-2", text);
  const recall = (older: boolean, times: number) => {
    const found: string[] = [];
    while (found.length < times) found.push(texts.recall("UIN-2", found.at(-1) ?? "", older) ?? "none");
    return found.join("");
  };
  assert.equal(recall(true, 6), "365423");
  texts.start();
  assert.equal(recall(false, 6), "245632");
});
