import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { wireDate } from "../../../modules/ovtools/ovService/base/dates.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toCrlf } from "../../service/outbox/outgoingBody.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PersistedRecord } from "../../service/persistedText.ts";
import { broadcastText } from "../../service/serverMessages/services.ts";
import { notificationDurationMs } from "../../ui/cards.ts";
import { awaitResult, endResultWait } from "../../ui/keyboardFocus.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";

export interface Attached {
  OriginalFileName: string;
  Size: number;
  Hash: string;
}

/** What its author has at hand until the broadcast went out. */
export interface Written {
  text: string;
  files: readonly Attached[];
}

/** A broadcast of which the server has not said yet that it went out. */
interface Sent extends Written {
  /** In the server's time, in milliseconds. */
  time: number;
  isAwaited: boolean;
}

interface Author {
  /** It went out, maybe long ago. */
  arrived(written: Written): void;
  /** It is awaited, or not any more. */
  changed(): void;
}

interface Delivery {
  /** Nobody sends it once more while its answer may come at any moment. */
  readonly isAwaited: boolean;
  send(written: Written, broadcast: object): void;
  /** Finds out what became of one that was sent before, be it by an earlier start. */
  resume(): Promise<void>;
}

const patience = 30_000;
/** Clocks are never quite the same. */
const tolerance = 5000;

/** Sends broadcasts, and finds out whether they went out. */
export function delivery(root: RootScope, { arrived, changed }: Author): Delivery {
  const kept = new PersistedRecord<Sent>(root, "SendBroadcastSent");
  let sent: Sent | undefined;

  function answered({ ID }: { ID?: number }): void {
    // The server may answer to what it has refused, too.
    if (!sent || (!sent.isAwaited && ID === undefined)) return;
    const written = sent;
    sent = undefined;
    endResultWait();
    kept.forget();
    arrived(written);
  }

  /** The answer may have been lost with the connection, or with the program: the server's history knows. */
  function find(): void {
    const looked = sent;
    if (!looked || !ovConst.LoggedIn) return;
    const time = (days: number) =>
      ovService.formatDate(new Date(looked.time + days * ovConst.oneDay), "dd.mm.yyyy.hh.nn.ss");
    const isIt = ({ Msg, dtCreatedUTC }: { Msg: string; dtCreatedUTC: string }) =>
      toCrlf(Msg) === toCrlf(broadcastText(looked.text)) && wireDate(dtCreatedUTC).getTime() > looked.time - tolerance;
    root.SendCMDToServer([
      CMD.cs_get_broadcasts_history,
      ovConst.SessionID,
      ...[2, time(-1), time(1)],
      (broadcasts) => {
        if (sent !== looked) return;
        if (broadcasts.some(isIt)) return answered({ ID: 0 });
        if (looked.isAwaited) toast(text("broadcast.notSent"), "error", notificationDurationMs);
        stopWaiting();
      },
    ]);
  }
  root.$on("restoreMessage", find);

  /** The broadcast is still in the hands of its author, who may send it again. */
  function stopWaiting(): void {
    if (!sent?.isAwaited) return;
    sent.isAwaited = false;
    endResultWait();
    changed();
  }
  root.$on("serverRefused", stopWaiting);

  return {
    get isAwaited() {
      return sent?.isAwaited === true;
    },
    send(written, broadcast) {
      const mine: Sent = { ...written, time: Date.now() - ovConst.serverClock.offsetMs, isAwaited: true };
      sent = mine;
      awaitResult();
      kept.keepAtOnce(mine);
      changed();
      root.SendCMDToServer([CMD.cs_send_broadcast, ovConst.SessionID, JSON.stringify(broadcast), answered]);
      setTimeout(() => {
        if (sent !== mine || !mine.isAwaited) return;
        toast(text("transfer.noAnswer"), "error");
        // On a line that stalls it may still arrive: only the next answer tells.
        find();
      }, patience);
    },
    async resume() {
      await kept.load();
      sent ??= kept.value && { ...kept.value, isAwaited: false };
      find();
    },
  };
}
