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

/** Text and files of a broadcast. The author keeps them until it has been sent. */
export interface BroadcastContent {
  text: string;
  files: readonly Attached[];
}

/** A broadcast that the server hasn't confirmed yet. */
interface PendingBroadcast extends BroadcastContent {
  /** Server time in milliseconds. */
  time: number;
  isAwaited: boolean;
}

interface DeliveryCallbacks {
  /** Called when a broadcast turns out to have been sent, maybe long ago. */
  onSent(written: BroadcastContent): void;
  /** Called when `isAwaited` has changed. */
  onChange(): void;
}

interface Delivery {
  /** Whether an answer may still come. Until then, the broadcast can't be sent again. */
  readonly isAwaited: boolean;
  send(written: BroadcastContent, broadcast: object): void;
  /** Finds out whether an earlier broadcast was sent, even one from before a restart. */
  resume(): Promise<void>;
}

const answerTimeoutMs = 30_000;
/** Allowed difference between this computer's clock and the server's, in milliseconds. */
const clockToleranceMs = 5000;

/** Sends broadcasts, and finds out whether the server has accepted them. */
export function createDelivery(root: RootScope, { onSent, onChange }: DeliveryCallbacks): Delivery {
  const stored = new PersistedRecord<PendingBroadcast>(root, "SendBroadcastSent");
  let pending: PendingBroadcast | undefined;

  function onAnswer({ ID }: { ID?: number }): void {
    // The server may also answer a broadcast that it has refused.
    if (!pending || (!pending.isAwaited && ID === undefined)) return;
    const written = pending;
    pending = undefined;
    endResultWait();
    stored.forget();
    onSent(written);
  }

  /**
   * Looks for the broadcast in the server's history, as its answer may have been lost with the connection or by a
   * restart.
   */
  function find(): void {
    const searched = pending;
    if (!searched || !ovConst.LoggedIn) return;
    const time = (days: number) =>
      ovService.formatDate(new Date(searched.time + days * ovConst.oneDay), "dd.mm.yyyy.hh.nn.ss");
    const isSearched = ({ Msg, dtCreatedUTC }: { Msg: string; dtCreatedUTC: string }) =>
      toCrlf(Msg) === toCrlf(broadcastText(searched.text)) &&
      wireDate(dtCreatedUTC).getTime() > searched.time - clockToleranceMs;
    root.SendCMDToServer([
      CMD.cs_get_broadcasts_history,
      ovConst.SessionID,
      ...[2, time(-1), time(1)],
      (broadcasts) => {
        if (pending !== searched) return;
        if (broadcasts.some(isSearched)) return onAnswer({ ID: 0 });
        if (searched.isAwaited) toast(text("broadcast.notSent"), "error", notificationDurationMs);
        stopWaiting();
      },
    ]);
  }
  root.$on("restoreMessage", find);

  /** Lets the author send the broadcast again. */
  function stopWaiting(): void {
    if (!pending?.isAwaited) return;
    pending.isAwaited = false;
    endResultWait();
    onChange();
  }
  root.$on("serverRefused", stopWaiting);

  return {
    get isAwaited() {
      return pending?.isAwaited === true;
    },
    send(written, broadcast) {
      const mine: PendingBroadcast = { ...written, time: Date.now() - ovConst.serverClock.offsetMs, isAwaited: true };
      pending = mine;
      awaitResult();
      stored.keepAtOnce(mine);
      onChange();
      root.SendCMDToServer([CMD.cs_send_broadcast, ovConst.SessionID, JSON.stringify(broadcast), onAnswer]);
      setTimeout(() => {
        if (pending !== mine || !mine.isAwaited) return;
        toast(text("transfer.noAnswer"), "error");
        // On a stalled connection, the broadcast may still arrive. So the server's history decides.
        find();
      }, answerTimeoutMs);
    },
    async resume() {
      await stored.load();
      pending ??= stored.value && { ...stored.value, isAwaited: false };
      // While the answer may still come, a slow server's history doesn't contain the broadcast yet.
      if (!pending?.isAwaited) find();
    },
  };
}
