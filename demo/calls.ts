import { CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import { post, privateDialog } from "./dialogs.ts";
import { type Call, type Commands, type Handler, type Hub, need, Refusal } from "./hub.ts";
import { personOf } from "./people.ts";
import type { Fields } from "./wire.ts";

const { RS, callType, msgType } = CMD;

/** Outcomes of a call, as its record in the dialog tells them. */
const outcome = { error: 7, closed: 9 } as const;

/** There is no relay for media here: the two clients must reach each other directly. */
export const NO_TURN = {};

interface MediaCall {
  from: number;
  to: number;
  type: number;
  acceptedAt?: number;
}

/** A payload as another client gets it: all but the line counter and the addressee, whose place the sender takes. */
function passed({ client, data }: Call): object {
  const { i: _counter, ...values } = data.values;
  return { ...values, UIN: client.uin };
}

/** Hands a command on to the person that it names. */
function relay(code: ServerCommandCode, more: (call: Call) => object = () => ({})): Handler {
  return (call) => call.hub.tell([call.data.int("UIN")], code, { ...passed(call), ...more(call) });
}

/** One-to-one calls: the server makes the call's number, passes the signals on and writes the outcome down. */
export function callCommands(): Commands {
  const calls = new Map<number, MediaCall>();

  /** Ends a call once; both people find its outcome in their dialog. */
  function finish(hub: Hub, data: Fields, state: number): void {
    const call = calls.get(data.int("MID"));
    if (!call) return;
    calls.delete(data.int("MID"));
    const body = {
      UINFrom: call.from,
      UINTo: call.to,
      Duration: call.acceptedAt ? Math.round((Date.now() - call.acceptedAt) / 1000) : -1,
      State: state,
      Type: call.type,
      ErrorNum: data.int("ErrorNum"),
      ErrorDesc: data.text("ErrorDesc"),
    };
    post(hub, privateDialog(hub.store, call.from, call.to), call.from, msgType.MEDIA_CALL, JSON.stringify(body));
  }

  return {
    [CMD.cs_media_call]: (call) => {
      const { hub, store, client, data } = call;
      const type = data.int("CallType");
      need(call, type === callType.VOICE ? RS.QEnableVoiceCalls : RS.QEnableVideoCalls);
      const [caller, callee] = [personOf(store, client.uin), personOf(store, data.int("UIN"))];
      if (!caller || !callee || callee.uin === caller.uin) throw new Refusal(CMD.Errors.UserNotExist, data.text("UIN"));
      const MID = store.next("call");
      calls.set(MID, { from: caller.uin, to: callee.uin, type });
      client.send(CMD.sc_media_call_start_ok, {
        UIN: callee.uin,
        MID,
        CallType: type,
        ScreenID: data.text("ScreenID"),
      });
      hub.tell([callee.uin], CMD.sc_media_call, {
        UIN: caller.uin,
        Nick: caller.name,
        MID,
        CallType: type,
        ...NO_TURN,
      });
    },

    [CMD.cs_media_call_accept]: (call) => {
      const { hub, client, data } = call;
      const current = calls.get(data.int("MID"));
      if (current?.to !== client.uin || current.acceptedAt) return;
      current.acceptedAt = Date.now();
      relay(CMD.sc_media_call_accept, () => NO_TURN)(call);
      for (const device of hub.clients(client.uin)) {
        if (device !== client) device.send(CMD.sc_media_incoming_call_accepted_by_another_cid, {});
      }
    },
    [CMD.cs_media_call_reject]: (call) => {
      relay(CMD.sc_media_call_reject)(call);
      finish(call.hub, call.data, call.data.int("State"));
    },
    [CMD.cs_media_call_close]: (call) => {
      relay(CMD.sc_media_call_close)(call);
      finish(call.hub, call.data, outcome.closed);
    },
    [CMD.cs_media_call_error]: (call) => {
      relay(CMD.sc_media_call_error)(call);
      finish(call.hub, call.data, outcome.error);
    },
    [CMD.cs_media_exit_from_mid]: () => {},
    [CMD.cs_media_ready]: relay(CMD.sc_media_ready),
    [CMD.cs_media_offer]: relay(CMD.sc_media_offer),
    [CMD.cs_media_answer]: relay(CMD.sc_media_answer),
    [CMD.cs_media_ice_candidate]: relay(CMD.sc_media_ice_candidate),
    [CMD.cs_media_change_settings]: relay(CMD.sc_media_change_settings),
  };
}

/** Files from one client straight to another: the server only introduces the two. */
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
