/** The way of the user's messages to the server, whichever dialog is open. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readDialogId } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";
import type { Body } from "./bodies.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /**
     * Sends a message of any type to a dialog ("UIN-12", "UID-3"), which need not be open. Without a connection it waits
     * for the next one.
     */
    sendMessage(dialog: string, body: Body): void;
  }
  interface PageEvents {
    /** A login is through, the first one or after a lost connection: the dialogs are up to date. */
    restoreMessage(): void;
  }
}

export function outbox(root: RootScope): void {
  const waiting: [dialog: string, body: Body][] = [];

  root.sendMessage = (dialog, body) => {
    if (ovConst.LoggedIn) send(dialog, body);
    else waiting.push([dialog, body]);
  };
  root.$on("restoreMessage", () => {
    for (const [dialog, body] of waiting.splice(0)) send(dialog, body);
  });

  function send(dialog: string, body: Body): void {
    const { type, id } = readDialogId(dialog) ?? {};
    if (!type) return;
    const isConference = type === "UID";
    const place = isConference ? { UIN: ovConst.UserInfo.UIN, UID: Number(id) } : { UIN: Number(id) };
    const command = isConference ? CMD.cs_put_msg2txt_channel : CMD.cs_private_msg;
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...place, ...body })]);
  }
}
