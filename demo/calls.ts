import { CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import { post, privateDialog } from "./dialogs.ts";
import { type Call, type Client, type Commands, type Handler, type Hub, need, Refusal } from "./hub.ts";
import { personOf } from "./people.ts";
import type { RelayAccess } from "./relay.ts";

const { RS, callType, msgType } = CMD;

/** How a call ended, as recorded in the dialog. */
const outcome = { cancelled: 5, error: 7, closed: 9 } as const;

interface MediaCall {
  type: number;
  caller: Client;
  to: number;
  /** The device on which the call was accepted. */
  callee?: Client;
  acceptedAt?: number;
}

/**
 * Returns the payload for the other client: without the line counter, and with the sender in place of the addressee.
 */
function passed({ client, data }: Call): object {
  const { i: _counter, ...values } = data.values;
  return { ...values, UIN: client.uin };
}

/** One-to-one calls: the server assigns their IDs, forwards the signals and records the outcome. */
export function callCommands(hub: Hub, relay: RelayAccess): { commands: Commands; left: (client: Client) => void } {
  const calls = new Map<string, MediaCall>();

  /** Ends a call, once. Its outcome appears in the dialog of the two people. */
  function finish(MID: string, state: number, ErrorNum = 0, ErrorDesc = ""): void {
    const call = calls.get(MID);
    if (!call) return;
    calls.delete(MID);
    const { caller, to, type, acceptedAt } = call;
    const body = {
      UINFrom: caller.uin,
      UINTo: to,
      Duration: acceptedAt ? Math.round((Date.now() - acceptedAt) / 1000) : -1,
      State: state,
      Type: type,
      ErrorNum,
      ErrorDesc,
    };
    post(hub, privateDialog(hub.store, caller.uin, to), caller.uin, msgType.MEDIA_CALL, JSON.stringify(body));
  }

  const ended = (call: MediaCall | undefined) => (call?.acceptedAt ? outcome.closed : outcome.cancelled);

  /** Returns the call that the command names, if the client takes part in it. */
  function own({ client, data }: Call): MediaCall | undefined {
    const call = calls.get(data.text("MID"));
    const isOwn = call?.caller === client || (call?.callee ? call.callee === client : call?.to === client.uin);
    return isOwn ? call : undefined;
  }

  /** Forwards a signal to the other client. */
  const signal =
    (code: ServerCommandCode): Handler =>
    (command) => {
      const call = own(command);
      (call?.caller === command.client ? call.callee : call?.caller)?.send(code, passed(command));
    };

  function place(command: Call): void {
    const { store, client, data } = command;
    const type = data.int("CallType");
    need(command, type === callType.VIDEO ? RS.QEnableVideoCalls : RS.QEnableVoiceCalls);
    const callee = personOf(store, data.int("UIN"));
    if (!callee || callee.uin === client.uin || !hub.isOnline(callee.uin)) {
      throw new Refusal(CMD.Errors.UserNotExist, data.text("UIN"));
    }
    const MID = store.next("call");
    calls.set(String(MID), { type, caller: client, to: callee.uin });
    const about = { MID, CallType: type };
    client.send(CMD.sc_media_call_start_ok, { ...about, UIN: callee.uin, ScreenID: data.text("ScreenID") });
    const Nick = personOf(store, client.uin)?.name;
    hub.tell([callee.uin], CMD.sc_media_call, { ...about, UIN: client.uin, Nick, ...relay });
  }

  const commands: Commands = {
    [CMD.cs_media_call]: (command) => {
      try {
        place(command);
      } catch (refusal) {
        if (!(refusal instanceof Refusal)) throw refusal;
        command.client.send(CMD.sc_media_call_error, { UIN: command.data.int("UIN"), ErrorNum: refusal.number });
      }
    },
    [CMD.cs_media_call_accept]: (command) => {
      const { client, data } = command;
      const call = own(command);
      if (call?.to !== client.uin || call.acceptedAt) return;
      Object.assign(call, { callee: client, acceptedAt: Date.now(), type: data.int("CallType") });
      call.caller.send(CMD.sc_media_call_accept, { ...passed(command), ...relay });
      for (const device of hub.clients(client.uin)) {
        if (device !== client) device.send(CMD.sc_media_incoming_call_accepted_by_another_cid, {});
      }
    },
    [CMD.cs_media_call_reject]: (command) => {
      if (own(command)) finish(command.data.text("MID"), command.data.int("State"));
    },
    [CMD.cs_media_call_close]: (command) => {
      const { client, data } = command;
      const call = calls.get(data.text("MID"));
      // Also accepted on another connection, as the earlier one may be dead.
      if (call && [call.caller.uin, call.to].includes(client.uin)) finish(data.text("MID"), ended(call));
    },
    [CMD.cs_media_call_error]: (command) => {
      const { data } = command;
      if (own(command)) finish(data.text("MID"), outcome.error, data.int("ErrorNum"), data.text("ErrorDesc"));
    },
    [CMD.cs_media_exit_from_mid]: () => {},
    [CMD.cs_media_ready]: signal(CMD.sc_media_ready),
    [CMD.cs_media_offer]: signal(CMD.sc_media_offer),
    [CMD.cs_media_answer]: signal(CMD.sc_media_answer),
    [CMD.cs_media_ice_candidate]: signal(CMD.sc_media_ice_candidate),
    [CMD.cs_media_change_settings]: signal(CMD.sc_media_change_settings),
  };

  /**
   * Ends the calls of a client that has lost its connection. A call that isn't accepted yet still rings on the other
   * devices.
   */
  function left(client: Client): void {
    for (const [MID, call] of calls) {
      if (call.caller === client || call.callee === client) finish(MID, ended(call));
    }
  }
  return { commands, left };
}

/** Forwards a command to the person that it names. */
function relay(code: ServerCommandCode, more: (call: Call) => object = () => ({})): Handler {
  return (call) => call.hub.tell([call.data.int("UIN")], code, { ...passed(call), ...more(call) });
}

/** File transfers directly between two clients. The server only forwards their commands. */
export const directFileCommands: Commands = {
  [CMD.cs_files_request_transfer]: (call) => {
    need(call, RS.QFilesSend);
    const DisplayName = personOf(call.store, call.client.uin)?.name ?? "";
    relay(CMD.sc_files_request_transfer, () => ({ DisplayName }))(call);
  },
  [CMD.cs_files_transfer_accept]: relay(CMD.sc_files_transfer_accept),
  [CMD.cs_files_transfer_deny]: relay(CMD.sc_files_transfer_deny),
  [CMD.cs_files_transfer_request_abort]: relay(CMD.sc_files_transfer_request_abort),
  [CMD.cs_files_transfer_abort]: relay(CMD.sc_files_transfer_abort),
  [CMD.cs_files_transfer_progress]: relay(CMD.sc_files_transfer_progress),
  [CMD.cs_files_internal_sended_ok_idx]: relay(CMD.sc_file_internal_sended_ok_idx),
  [CMD.cs_files_success_recieved]: relay(CMD.sc_files_success_recieved),
};
