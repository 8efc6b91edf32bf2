/**
 * Private calls: carries the signals between the connection of the call and the server, rings, and sees to it that of a call
 * that has ended nothing is left. Whatever belongs to one call lies in its record, and goes with it.
 */
import { type ClientCommandCode, CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import { MediaAccessGuard } from "../../../modules/ovtools/media/accessGuard.ts";
import { CallStates, noConnection } from "../../../modules/ovtools/media/callStates.ts";
import { MediaCall } from "../../../modules/ovtools/media/mediaCall.ts";
import { stopTracks } from "../../../modules/ovtools/media/mediaHelpers.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { askHost, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { EventArgs, RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readMediaCall } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { JoinReply } from "../../../modules/ovtools/ovService/base/addresses.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { isServerThere } from "../../service/isServerThere.ts";
import { ovConst } from "../../service/ovConst.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { toast } from "../../ui/overlays.ts";
import { text, words } from "../../ui/texts.ts";
import { hasUnsavedInput } from "../../ui/unsolicited.ts";
import { type CallUnit, showCall } from "./callButtons.ts";
import { showCallCard } from "./callCard.ts";
import { CallScreen } from "./callScreen.ts";
import { captureScreen, pickScreen } from "./screenPicker.ts";

const { VOICE, VIDEO, SHARING } = CMD.callType;
const { callStates } = CMD;

/** Milliseconds: until the server has confirmed a call, until it is answered, and between the acceptance and the offer. */
const patience = { confirmation: serverTimeoutMs, answer: 60_000, ready: 50 };

/** Why a call ends, with the state for the one who placed it and for the other. */
const ends = {
  stopCall: [callStates.outgoing_call_my_close, callStates.incoming_call_my_close],
  reject: [callStates.outgoing_call_rejected, callStates.incoming_call_rejected],
  close: [callStates.outgoing_call_remote_close, callStates.incoming_call_remote_close],
  error: [callStates.outgoing_call_remote_error, callStates.incoming_call_remote_error],
  busy: [callStates.outgoing_call_busy, callStates.outgoing_call_busy],
  cancel: [callStates.outgoing_call_cancelled, callStates.incoming_call_cancelled],
  timeout: [callStates.outgoing_call_cancelled_by_timeout, callStates.incoming_call_cancelled_by_timeout],
  failed: [callStates.outgoing_call_my_error, callStates.outgoing_call_my_error],
  elsewhere: [callStates.free, callStates.free],
} as const;

/** Numbers of errors that the two clients tell each other: the devices can't be used, the connection failed. */
const noAccess = 278;
const broken = 98;

/** What the two clients tell each other of their microphones. */
const speaks = "0019";
const isSilent = "0020";

interface PrivateCall {
  readonly uin: number;
  readonly name: string;
  readonly type: number;
  readonly token: number;
  readonly isMine: boolean;
  /** The server's name for the call. */
  MID: string;
  /** What this side shares. */
  readonly shared?: MediaStream | undefined;
  /** Ends whatever rings: sounds and cards. */
  readonly ringing: AbortController;
  /** What happens when nothing happens. */
  timer?: ReturnType<typeof setTimeout>;
  /** The user has chosen how to take it. */
  isAnswered?: boolean;
  engine?: MediaCall;
  screen?: CallScreen;
}

type Step = { UIN: number; MID: string };
/** Stands in its place until the server has given one. */
const unnamed = "-1";

export function createCalls(root: RootScope): CallUnit {
  const states = new CallStates();
  const guard = new MediaAccessGuard({ requestSystemAccess: (device) => askHost(CMD.ce_grant_access_media, device) });
  /** Whose last call the server has not confirmed yet: it would cross with a new one. */
  const closing = new Set<number>();
  let call: PrivateCall | undefined;
  /** A second press, while the first one is being seen to, is none. */
  let isPlacing = false;

  const send = (code: ClientCommandCode, ...args: (string | number)[]) =>
    root.SendCMDToServer([code, ovConst.SessionID, ...args]);
  const clientType = () => root.clientSysInfo?.Client ?? "web";

  /** The call that a signal belongs to. Strangers, other calls and what comes too late have none. */
  const callOf = ({ UIN, MID }: Step, ...allowed: number[]) =>
    call?.uin === UIN && call.MID === MID && allowed.includes(states.currentState()) ? call : undefined;

  /** Takes the lock on the media; without it there is no call. */
  function begin(about: Pick<PrivateCall, "uin" | "name" | "type" | "isMine" | "MID" | "shared">) {
    const token = ovMediaSession.acquire(ovMediaSession.KIND.PRIVATE, about.uin);
    if (!token) return undefined;
    call = { ...about, token, ringing: new AbortController() };
    states.isMyCall = about.isMine;
    states.setCustomCallEvent(about.isMine ? callStates.outgoing_call_try : callStates.incoming_call_try);
    return call;
  }

  function wait(waiting: PrivateCall, milliseconds: number, then: () => void): void {
    clearTimeout(waiting.timer);
    waiting.timer = setTimeout(then, milliseconds);
  }

  function ring({ ringing }: PrivateCall, sound: "Call" | "Receive"): void {
    root.$broadcast("playSound", [sound]);
    ringing.signal.addEventListener("abort", () => void root.$broadcast("stopSound", [sound]));
  }

  async function place(uin: number, type: number): Promise<void> {
    if (call || isPlacing || !ovConst.LoggedIn || uin === ovConst.VerlaUIN) return;
    if (ovMediaSession.current()) return toast(ovService.Lang(1128));
    if (closing.has(uin)) return toast(ovService.Lang(1129));
    const hadFocus = document.activeElement;
    isPlacing = true;
    showCall({ isChecking: true });
    try {
      if (!(await isServerThere(root))) return;
      const screenId = type === SHARING ? await pickScreen() : undefined;
      if (type === SHARING && screenId === undefined) return;
      const { canContinue } = await guard.checkCallAccess(type, {
        ...(type === VIDEO && { systemAccessDevices: ["camera"] }),
        screenID: screenId,
      });
      if (!canContinue) return toast(text("call.denied"), "error");
      // Before it rings: whoever changes his mind now has called nobody.
      const shared = screenId === undefined ? undefined : await captureScreen(screenId);
      if (type === SHARING && !shared) return;
      const placed = begin({ uin, name: root.getDisplayName(uin), type, isMine: true, MID: unnamed, shared });
      if (!placed) {
        stopTracks(shared);
        return toast(ovService.Lang(1128));
      }
      // The browser has a button of its own for it.
      for (const track of shared?.getTracks() ?? []) track.addEventListener("ended", () => call === placed && hangUp());
      send(CMD.cs_media_call, uin, type, clientType(), ...(screenId === undefined ? [] : [screenId]));
      showCall({ isRunning: true, time: "" });
      wait(placed, patience.confirmation, () => {
        console.warn(`[ovCallManager] no sc_media_call_start_ok for ${uin} in ${patience.confirmation}ms`);
        toast(text("call.noAnswer", placed.name), "error");
        end("cancel");
      });
    } finally {
      isPlacing = false;
      showCall({ isChecking: false });
      // The button that was pressed gives way to another one.
      if ([hadFocus, document.body].includes(document.activeElement)) root.$broadcast("focusToEnterChat");
    }
  }

  /** It rings at the other side. */
  function confirmed({ UIN, MID }: Step): void {
    if (call?.uin === UIN && call.MID === MID) return;
    if (closing.has(UIN) || call?.uin !== UIN || call.MID !== unnamed || !call.isMine) {
      closing.delete(UIN);
      console.warn(`[ovCallManager] stale sc_media_call_start_ok for ${UIN}, MID ${MID} — closing`);
      send(CMD.cs_media_call_close, UIN, MID);
      return;
    }
    call.MID = MID;
    ring(call, "Call");
    const cancel = () => (call?.engine ? hangUp() : giveUp(callStates.outgoing_call_cancelled));
    const button = {
      id: "cancelWaiting",
      icon: "phone",
      label: ovService.Lang(509),
      kind: "refuse",
      run: cancel,
    } as const;
    showCallCard(
      { id: "callWaiting", uin: UIN, name: call.name, title: ovService.Lang(510), buttons: [button] },
      call.ringing.signal,
    );
    wait(call, patience.answer, () => giveUp(callStates.outgoing_call_cancelled_by_timeout));
  }

  /** Nobody has answered, or the user waits no longer. */
  function giveUp(state: number): void {
    if (!call) return;
    send(CMD.cs_media_call_reject, call.uin, state, call.MID);
    end(state === callStates.outgoing_call_cancelled ? "cancel" : "timeout", "Reject");
  }

  function offered(offer: EventArgs<"sc_media_call">[0]): void {
    const { UIN, MID, CallType, Nick } = offer;
    const name = Nick || root.getDisplayName(UIN);
    // The two call each other: that of the smaller number holds, and both know it without asking.
    const crossed = call?.isMine && !call.engine && call.uin === UIN ? call : undefined;
    if (crossed && UIN < Number(ovConst.UserInfo.UIN)) {
      send(CMD.cs_media_call_close, UIN, crossed.MID);
      end("cancel");
    }
    const incoming = begin({ uin: UIN, name, type: CallType, isMine: false, MID });
    if (!incoming) {
      // The same offer once more is no second call.
      if (call?.uin === UIN && call.MID === MID) return;
      send(CMD.cs_media_call_reject, UIN, callStates.server_state_busy, MID);
      if (!crossed) toast(ovService.Lang(1130, name));
      return;
    }
    console.log(`Call from UIN: ${UIN}`);
    ring(incoming, "Receive");
    // The caller gives up before. If nobody hears of it, it must not ring on.
    wait(incoming, patience.confirmation + patience.answer, () => end("elsewhere"));
    tellHost(CMD.ce_show_on_top);
    const take = (type: number, id: string, icon: string, label: string) =>
      ({
        id,
        icon,
        label,
        kind: "accept",
        run: () => void accept(incoming, type, offer),
      }) as const;
    const ways = {
      [VIDEO]: [
        take(VIDEO, "takeVideo", "video-camera", ovService.Lang(22)),
        take(VOICE, "takeVoice", "phone", ovService.Lang(21)),
      ],
      [SHARING]: [take(SHARING, "takeScreen", "desktop", ovService.Lang(659))],
    }[CallType] ?? [take(VOICE, "takeVoice", "phone", ovService.Lang(21))];
    const refusal = {
      id: "refuseCall",
      icon: "phone",
      label: words.cancel,
      kind: "refuse",
      run: refuse,
    } as const;
    const title = `${ovService.Lang(39)}${name}`;
    showCallCard({ id: "incomingCall", uin: UIN, name, title, buttons: [...ways, refusal] }, incoming.ringing.signal);
  }

  function refuse(): void {
    if (!call) return;
    send(CMD.cs_media_call_reject, call.uin, callStates.server_state_rejected, call.MID);
    end("reject", "Reject");
  }

  async function accept(taken: PrivateCall, type: number, relay: JoinReply): Promise<void> {
    if (taken.isAnswered) return;
    taken.isAnswered = true;
    // At once: the devices may take their time, and the user has begun to write meanwhile.
    if (!hasUnsavedInput()) root.$broadcast("OpenPrivate", [taken.uin]);
    // Whoever is shown a screen only speaks.
    const { canContinue, status } = await guard.checkCallAccess(type === SHARING ? VOICE : type);
    if (call !== taken) return;
    if (!canContinue) {
      if (status === "cancelled") return refuse();
      send(CMD.cs_media_call_error, taken.uin, taken.MID, type, noAccess, "");
      toast(text("call.denied"), "error");
      return end("reject");
    }
    connect(taken, type, relay);
    send(CMD.cs_media_call_accept, taken.uin, type, taken.MID, clientType());
    wait(taken, patience.ready, () => send(CMD.cs_media_ready, taken.uin, taken.MID));
    taken.ringing.abort();
    showCall({ isRunning: true, time: "" });
  }

  /** Makes the connection, which begins with the first signal of the other client. */
  function connect(current: PrivateCall, type: number, relay: JoinReply): void {
    const { uin, MID, shared } = current;
    const { IceTransportPolicy, VideoResolution, BackgroundBlur, BackgroundBlurStrength } = ovConst.ClientSettings;
    const screen = new CallScreen(current, type, {
      hangUp,
      speaks: (isSpeaking) => send(CMD.cs_media_change_settings, uin, MID, isSpeaking ? speaks : isSilent),
    });
    const engine = new MediaCall({
      ...screen.elements,
      useVideo: type === VIDEO,
      screen: shared,
      videoResolution: String(VideoResolution),
      blurStrength: type === VIDEO && Number(BackgroundBlur) === 1 ? Number(BackgroundBlurStrength) : undefined,
      iceServers: ovService.makeIceServers(relay),
      policy: IceTransportPolicy === "relay" ? "relay" : "all",
      hooks: {
        sendOffer: (sdp) => send(CMD.cs_media_offer, uin, MID, sdp),
        sendAnswer: (sdp) => send(CMD.cs_media_answer, uin, MID, sdp),
        sendCandidate: (candidate) => send(CMD.cs_media_ice_candidate, uin, MID, candidate),
        showMedia: () => {
          current.ringing.abort();
          screen.show(engine);
        },
        onDisconnected: () => screen.lineBroke(true),
        onRestoreConnect() {
          screen.lineBroke(false);
          toast(text("call.restored"));
        },
        onError(reason) {
          console.error(`[ovCallManager] ${reason}`);
          send(CMD.cs_media_call_error, uin, MID, type, broken, reason);
          toast(reason === noConnection ? text("call.noWay") : text("call.failed", reason), "error");
          end("failed");
        },
      },
    });
    current.engine = engine;
    current.screen = screen;
    ovMediaSession.activate(current.token);
    // The devices take their time to open, as do the signals.
    void engine.media.open();
  }

  function hangUp(): void {
    if (!call) return;
    const { uin, MID } = call;
    // Where the line to the server is dead the partner would wait, and be busy for whoever calls him again.
    sendReliably(root, () => send(CMD.cs_media_call_close, uin, MID));
    end("stopCall", "End");
  }

  /** The one way out of a call: nothing of it is left behind. */
  function end(reason: keyof typeof ends, sound?: "Reject" | "Busy" | "End"): void {
    const ended = call;
    if (!ended) return;
    call = undefined;
    // Its confirmation is still to come, and will be answered.
    if (ended.isMine && ended.MID === unnamed && reason !== "error" && reason !== "close" && reason !== "busy") {
      closing.add(ended.uin);
      // A server that has said nothing for so long won't.
      setTimeout(() => closing.delete(ended.uin), patience.answer);
    }
    clearTimeout(ended.timer);
    const hadFocus = document.activeElement?.closest("#toolStopCall");
    ended.ringing.abort();
    ended.screen?.close();
    console.log(`Exit from MID: ${ended.MID}`);
    ended.engine?.hangUp();
    stopTracks(ended.shared);
    // On the other device it goes on.
    if (reason !== "elsewhere") send(CMD.cs_media_exit_from_mid, ended.MID);
    states.setStateEvent(ends[reason][ended.isMine ? 0 : 1]);
    ovMediaSession.release(ended.token);
    showCall({ isRunning: false, time: "" });
    if (sound) root.$broadcast("playSound", [sound]);
    if (hadFocus) root.$broadcast("focusToEnterChat");
  }
  states.setUniversalStateEvent(() => states.clearState());

  const { outgoing_call_try, outgoing_call_accepted, outgoing_call_started } = callStates;
  const { incoming_call_try, incoming_call_started } = callStates;
  return {
    startAudioCall: (uin) => void place(uin, VOICE),
    startVideoCall: (uin) => void place(uin, VIDEO),
    startShareCall: (uin) => void place(uin, SHARING),
    stopCurrentCall() {
      // Whoever logs out while it rings may take the call on another device.
      if (call && !call.isMine && !call.isAnswered) end("elsewhere");
      else hangUp();
    },
    resetStartOrphans: () => closing.clear(),
    // Of a call that it doesn't place it says nothing more.
    serverRefused: () => call?.isMine && call.MID === unnamed && end("error", "End"),

    sc_media_call: offered,
    sc_media_call_start_ok: confirmed,
    sc_media_call_accept(answer) {
      const accepted = callOf(answer, outgoing_call_try);
      if (!accepted) return;
      clearTimeout(accepted.timer);
      root.$broadcast("stopSound", ["Call"]);
      states.setCustomCallEvent(outgoing_call_accepted);
      // He may take a film as voice. That he turns on a camera here is not for him to say.
      connect(accepted, accepted.type === VIDEO && answer.CallType === VOICE ? VOICE : accepted.type, answer);
    },
    // Who is ready needn't name the call.
    sc_media_ready: ({ UIN }) => call && callOf({ UIN, MID: call.MID }, outgoing_call_accepted)?.engine?.recvReady(),
    sc_media_offer(offer) {
      const current = callOf(offer, incoming_call_try, incoming_call_started);
      if (!current?.engine) return;
      if (states.currentState() === incoming_call_try) states.setCustomCallEvent(incoming_call_started);
      current.engine.recvOffer(offer.SDP);
    },
    sc_media_answer(answer) {
      const current = callOf(answer, outgoing_call_accepted, outgoing_call_started);
      if (!current?.engine) return;
      if (states.currentState() === outgoing_call_accepted) states.setCustomCallEvent(outgoing_call_started);
      current.engine.recvAnswer(answer.SDP);
    },
    sc_media_ice_candidate: (candidate) =>
      callOf(
        candidate,
        ...[outgoing_call_accepted, outgoing_call_started, incoming_call_try, incoming_call_started],
      )?.engine?.recvCandidate(candidate.CANDIDATE),
    sc_media_change_settings: (news) =>
      callOf(news, outgoing_call_started, incoming_call_started)?.screen?.partnerSpeaks(news.cmd === speaks),
    sc_media_call_error({ ErrorNum, ErrorDesc }) {
      if (!call) return;
      console.warn(`Media error code: ${ErrorNum} ${ErrorDesc}`);
      const isPlacing = call.isMine && !call.engine;
      const why = ErrorDesc || ovService.Error(ErrorNum ?? 0) || `${ErrorNum ?? "?"}`;
      toast(isPlacing ? text("call.noAnswer", call.name) : text("call.failed", why), "error");
      end("error", "End");
    },
    sc_media_incoming_call_accepted_by_another_cid() {
      if (call && states.currentState() === incoming_call_try) end("elsewhere");
    },
    mediaCallMessage({ Msg, History, UpSync }) {
      const record = History || UpSync ? undefined : readMediaCall(Msg);
      if (!call || !record) return;
      const isOfIt = ovService.IM(record.UINFrom) === call.isMine;
      const partner = call.isMine ? record.UINTo : record.UINFrom;
      if (!isOfIt || partner !== call.uin) return;
      const isBusy = record.State === callStates.server_state_busy;
      // Once it is taken, that is the answer to another device of the caller.
      if (!isBusy) end("close", "End");
      else if (!call.engine) end("busy", "Busy");
    },
    changeStateForUser(uin, state) {
      if (call?.uin === uin && state === ovConst.states.offline) hangUp();
    },
  };
}
