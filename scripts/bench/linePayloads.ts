import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { commandLine } from "../../core/service/session/wireLine.ts";

const message = (index: number): object => ({
  ...{ UIN: 12, UINTo: 13, Idx: index, dtUTC: "26.11.2026.09.18.31", DisplayName: "Ann Miller", Sex: 2 },
  ...{ Msg: `Good morning, this is message ${index}`, MsgType: CMD.msgType.TEXT, Mod: CMD.msgMods.NONE },
  Reactions: { Total: ["1F44D-1"], Details: { "13": "1F44D-" } },
});

/** The traffic of a busy session: single messages, and now and then a page of a dialog's history. */
export const payloads = Array.from({ length: 20_000 }, (_, index) =>
  JSON.stringify(
    index % 50 ? message(index) : { UINWith: 13, Data: Array.from({ length: 50 }, (_, at) => message(at)) },
  ),
);

/** The payloads as command lines of the server's protocol. */
export const lines = (): Buffer => Buffer.from(payloads.map((text) => commandLine(CMD.sc_private, text)).join(""));
