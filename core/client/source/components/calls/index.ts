/**
 * Private calls: passes signals between the peer connection and the server, rings, and cleans up after each call. All
 * state of a call is in its `PrivateCall` record.
 */
import { type ClientCommandCode, CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import { MediaAccessGuard } from "../../../modules/ovtools/media/accessGuard.ts";
import { CallStates } from "../../../modules/ovtools/media/callStates.ts";
import { MediaCall } from "../../../modules/ovtools/media/mediaCall.ts";
import { stopTracks } from "../../../modules/ovtools/media/mediaHelpers.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { askHost, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { EventArgs, RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { noConnection, readMediaCall } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { JoinReply } from "../../../modules/ovtools/ovService/base/addresses.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { isServerThere } from "../../service/isServerThere.ts";
import { ovConst } from "../../service/ovConst.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { hasUnsavedInput } from "../../ui/unsolicited.ts";
import { type CallUnit, showCall } from "./callButtons.ts";
import { showCallCard } from "./callCard.ts";
import { CallScreen } from "./callScreen.ts";
import { captureScreen, pickScreen } from "./screenPicker.ts";

const { VOICE, VIDEO, SHARING } = CMD.callType;
const { callStates } = CMD;

/**
 * Until the server confirms a call, until the partner answers it, and from accepting a call to telling the caller to
 * send the offer.
 */
const timeoutsMs = { confirmation: serverTimeoutMs, answer: 60_000, ready: 50 };

/** Reasons for the end of a call, each with the state for an outgoing and for an incoming call. */
const endStates = {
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

/** Error numbers for the other client: devices not available, connection failed. */
const noAccessError = 278;
const connectionError = 98;

/** Codes that tell the other client whether the user is speaking. */
const speakingCode = "0019";
const silentCode = "0020";

interface PrivateCall {
  readonly uin: number;
  readonly name: string;
  readonly type: number;
  readonly token: number;
  readonly isMine: boolean;
  /** The server's ID for the call. */
  MID: string;
  /** The screen that the user shares. */
  readonly shared?: MediaStream | undefined;
  /** Aborted when the ringing ends: stops the sound and removes the card. */
  readonly ringing: AbortController;
  /** Timeout of the current step. */
  timer?: ReturnType<typeof setTimeout>;
  /** Whether the user has accepted the call. */
  isAnswered?: boolean;
  engine?: MediaCall;
  screen?: CallScreen;
}

type Step = { UIN: number; MID: string };
/** Placeholder until the server has sent the ID of the call. */
const noMid = "-1";

export function createCalls(root: RootScope): CallUnit {
  const states = new CallStates();
  const requestSystemAccess = (device: "microphone" | "camera") => askHost(CMD.ce_grant_access_media, device);
  // A guard runs one check at a time, but the partner may call during the check for the user's own call.
  const checkAccess: MediaAccessGuard["checkCallAccess"] = (type, more) =>
    new MediaAccessGuard({ requestSystemAccess }).checkCallAccess(type, more);
  /** Partners whose call was ended before the server confirmed it. A new call to them would be mistaken for it. */
  const closing = new Set<number>();
  let call: PrivateCall | undefined;
  /** Ignores further clicks while a call is being prepared. */
  let isPlacing = false;
  /** Whether the user has accepted a call while their own was being prepared. */
  let hasAccepted = false;

  const send = (code: ClientCommandCode, ...args: (string | number)[]) =>
    root.SendCMDToServer([code, ovConst.SessionID, ...args]);
  const clientType = () => root.clientSysInfo?.Client ?? "web";

  /** Returns the call that a signal belongs to, if it is the current one and in one of the allowed states. */
  const callOf = ({ UIN, MID }: Step, ...allowed: number[]) =>
    call?.uin === UIN && call.MID === MID && allowed.includes(states.currentState()) ? call : undefined;

  /** Acquires the media session. Returns nothing if it is in use. */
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
    if (ovMediaSession.current()) return toast(text("call.busy"));
    if (closing.has(uin)) return toast(text("call.closing"));
    const hadFocus = document.activeElement;
    isPlacing = true;
    hasAccepted = false;
    showCall({ isChecking: true });
    try {
      if (!(await isServerThere(root))) return;
      const screenId = type === SHARING ? await pickScreen() : undefined;
      if (type === SHARING && screenId === undefined) return;
      const { canContinue } = await checkAccess(type, {
        ...(type === VIDEO && { systemAccessDevices: ["camera"] }),
        screenID: screenId,
      });
      if (!canContinue) return toast(text("call.denied"), "error");
      // The screen is captured before the partner's client rings, since the user may still cancel the browser's
      // question.
      const shared = screenId === undefined ? undefined : await captureScreen(screenId);
      if (type === SHARING && !shared) return;
      // The accepted call is over already.
      if (!shared && hasAccepted && !call) return;
      const placed = begin({ uin, name: root.getDisplayName(uin), type, isMine: true, MID: noMid, shared });
      if (!placed) {
        stopTracks(shared);
        // If the partner has called meanwhile, the user can accept that call instead, but not share a screen in it.
        if (shared || ovMediaSession.isBusyFor(ovMediaSession.KIND.PRIVATE, uin)) toast(text("call.busy"));
        return;
      }
      // The browser has its own button to stop sharing.
      for (const track of shared?.getTracks() ?? []) track.addEventListener("ended", () => call === placed && hangUp());
      send(CMD.cs_media_call, uin, type, clientType(), ...(screenId === undefined ? [] : [screenId]));
      showCall({ isRunning: true, time: "" });
      wait(placed, timeoutsMs.confirmation, () => {
        console.warn(`[ovCallManager] no sc_media_call_start_ok for ${uin} in ${timeoutsMs.confirmation}ms`);
        toast(text("call.noAnswer", placed.name), "error");
        end("cancel");
      });
    } finally {
      isPlacing = false;
      showCall({ isChecking: false });
      // The pressed button was replaced by another one and has lost the focus.
      if ([hadFocus, document.body].includes(document.activeElement)) root.$broadcast("focusToEnterChat");
    }
  }

  /** Called when the server confirms that the partner's client is ringing. */
  function onConfirmed({ UIN, MID }: Step): void {
    if (call?.uin === UIN && call.MID === MID) return;
    if (closing.has(UIN) || call?.uin !== UIN || call.MID !== noMid || !call.isMine) {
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
      label: text("call.end"),
      kind: "refuse",
      run: cancel,
    } as const;
    showCallCard(
      { id: "callWaiting", uin: UIN, name: call.name, title: text("call.waiting"), buttons: [button] },
      call.ringing.signal,
    );
    wait(call, timeoutsMs.answer, () => giveUp(callStates.outgoing_call_cancelled_by_timeout));
  }

  /** Called when the partner doesn't answer in time, or the user cancels. */
  function giveUp(state: number): void {
    if (!call) return;
    send(CMD.cs_media_call_reject, call.uin, state, call.MID);
    end(state === callStates.outgoing_call_cancelled ? "cancel" : "timeout", "Reject");
  }

  /** Called when the server passes on a call from another user. */
  function onIncomingCall(offer: EventArgs<"sc_media_call">[0]): void {
    const { UIN, MID, CallType, Nick } = offer;
    const name = Nick || root.getDisplayName(UIN);
    // If both call each other at once, the call of the smaller UIN wins. Both clients decide this without further
    // signals.
    const crossed = call?.isMine && !call.engine && call.uin === UIN ? call : undefined;
    if (crossed && UIN < Number(ovConst.UserInfo.UIN)) {
      send(CMD.cs_media_call_close, UIN, crossed.MID);
      end("cancel");
    }
    const incoming = begin({ uin: UIN, name, type: CallType, isMine: false, MID });
    if (!incoming) {
      // The server has sent the same offer twice.
      if (call?.uin === UIN && call.MID === MID) return;
      send(CMD.cs_media_call_reject, UIN, callStates.server_state_busy, MID);
      if (!crossed) toast(text("call.missedWhileBusy", name));
      return;
    }
    console.log(`Call from UIN: ${UIN}`);
    ring(incoming, "Receive");
    // The caller's client times out earlier. If its signal is lost, this stops the ringing.
    wait(incoming, timeoutsMs.confirmation + timeoutsMs.answer, () => end("elsewhere"));
    tellHost(CMD.ce_show_on_top);
    const answerButton = (type: number, id: string, icon: string, label: string) =>
      ({
        id,
        icon,
        label,
        kind: "accept",
        run: () => void accept(incoming, type, offer),
      }) as const;
    const answerButtons = {
      [VIDEO]: [
        answerButton(VIDEO, "takeVideo", "video-camera", text("video")),
        answerButton(VOICE, "takeVoice", "phone", text("voice")),
      ],
      [SHARING]: [answerButton(SHARING, "takeScreen", "desktop", text("screen"))],
    }[CallType] ?? [answerButton(VOICE, "takeVoice", "phone", text("voice"))];
    const refusal = {
      id: "refuseCall",
      icon: "phone",
      label: text("cancel"),
      kind: "refuse",
      run: refuse,
    } as const;
    const title = `${text("call.incoming")}${name}`;
    showCallCard(
      { id: "incomingCall", uin: UIN, name, title, buttons: [...answerButtons, refusal] },
      incoming.ringing.signal,
    );
  }

  function refuse(): void {
    if (!call) return;
    send(CMD.cs_media_call_reject, call.uin, callStates.server_state_rejected, call.MID);
    end("reject", "Reject");
  }

  async function accept(incoming: PrivateCall, type: number, relay: JoinReply): Promise<void> {
    if (incoming.isAnswered) return;
    incoming.isAnswered = true;
    // Open the dialog first: checking the devices may take a while, and the user may have begun to write by then.
    if (!hasUnsavedInput()) root.$broadcast("OpenPrivate", [incoming.uin]);
    incoming.isAnswered = await isServerThere(root);
    if (!incoming.isAnswered || call !== incoming) return;
    // The viewer of a shared screen only sends voice.
    const { canContinue, status } = await checkAccess(type === SHARING ? VOICE : type);
    if (call !== incoming) return;
    if (!canContinue) {
      if (status === "cancelled") return refuse();
      send(CMD.cs_media_call_error, incoming.uin, incoming.MID, type, noAccessError, "");
      toast(text("call.denied"), "error");
      return end("reject");
    }
    hasAccepted = true;
    connect(incoming, type, relay);
    send(CMD.cs_media_call_accept, incoming.uin, type, incoming.MID, clientType());
    wait(incoming, timeoutsMs.ready, () => send(CMD.cs_media_ready, incoming.uin, incoming.MID));
    incoming.ringing.abort();
    showCall({ isRunning: true, time: "" });
  }

  /** Creates the peer connection, which starts with the first signal of the other client. */
  function connect(current: PrivateCall, type: number, relay: JoinReply): void {
    const { uin, MID, shared } = current;
    const { IceTransportPolicy, VideoResolution, BackgroundBlur, BackgroundBlurStrength } = ovConst.ClientSettings;
    const screen = new CallScreen(current, type, {
      hangUp,
      speaks: (isSpeaking) => send(CMD.cs_media_change_settings, uin, MID, isSpeaking ? speakingCode : silentCode),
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
        onDisconnected: () => screen.showConnectionLost(true),
        onRestoreConnect() {
          screen.showConnectionLost(false);
          toast(text("call.restored"));
        },
        onError(reason) {
          console.error(`[ovCallManager] ${reason}`);
          send(CMD.cs_media_call_error, uin, MID, type, connectionError, reason);
          toast(reason === noConnection ? text("call.noWay") : text("call.failed", reason), "error");
          end("failed");
        },
      },
    });
    current.engine = engine;
    current.screen = screen;
    ovMediaSession.activate(current.token);
    // Not awaited: the devices open while signals are exchanged.
    void engine.media.open();
  }

  function hangUp(): void {
    if (!call) return;
    const { uin, MID } = call;
    // If the connection to the server is dead, the partner would keep waiting and be busy for other callers.
    sendReliably(root, () => send(CMD.cs_media_call_close, uin, MID));
    end("stopCall", "End");
  }

  /** Ends the current call and releases everything that belongs to it. Every call ends here. */
  function end(reason: keyof typeof endStates, sound?: "Reject" | "Busy" | "End"): void {
    const ended = call;
    if (!ended) return;
    call = undefined;
    // The server's confirmation is still pending. It will be answered with a close.
    if (ended.isMine && ended.MID === noMid && reason !== "error" && reason !== "close" && reason !== "busy") {
      closing.add(ended.uin);
      // No confirmation is expected after that time.
      setTimeout(() => closing.delete(ended.uin), timeoutsMs.answer);
    }
    clearTimeout(ended.timer);
    const hadFocus = document.activeElement?.closest("#toolStopCall");
    ended.ringing.abort();
    ended.screen?.close();
    console.log(`Exit from MID: ${ended.MID}`);
    // Before the engine logs the end of the call, so that the log tells how it ended.
    states.setStateEvent(endStates[reason][ended.isMine ? 0 : 1]);
    ended.engine?.hangUp();
    stopTracks(ended.shared);
    // If the call was accepted on another device, it goes on there.
    if (reason !== "elsewhere") send(CMD.cs_media_exit_from_mid, ended.MID);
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
      // After a logout during the ringing the user may still accept the call on another device.
      if (call && !call.isMine && !call.isAnswered) end("elsewhere");
      else hangUp();
    },
    resetStartOrphans: () => closing.clear(),
    // The server sends nothing else if it refuses to place a call.
    serverRefused: () => call?.isMine && call.MID === noMid && end("error", "End"),

    sc_media_call: onIncomingCall,
    sc_media_call_start_ok: onConfirmed,
    sc_media_call_accept(answer) {
      const accepted = callOf(answer, outgoing_call_try);
      if (!accepted) return;
      clearTimeout(accepted.timer);
      root.$broadcast("stopSound", ["Call"]);
      states.setCustomCallEvent(outgoing_call_accepted);
      // The partner may answer a video call by voice, but can't turn on the user's camera in a voice call.
      connect(accepted, accepted.type === VIDEO && answer.CallType === VOICE ? VOICE : accepted.type, answer);
    },
    // This signal may lack the ID of the call.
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
    sc_media_change_settings: (change) =>
      callOf(change, outgoing_call_started, incoming_call_started)?.screen?.partnerSpeaks(change.cmd === speakingCode),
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
      const isSameCaller = ovService.IM(record.UINFrom) === call.isMine;
      const partner = call.isMine ? record.UINTo : record.UINFrom;
      if (!isSameCaller || partner !== call.uin) return;
      const isBusy = record.State === callStates.server_state_busy;
      // Once the call is connected, "busy" was sent to another device of the caller.
      if (!isBusy) end("close", "End");
      else if (!call.engine) end("busy", "Busy");
    },
    changeStateForUser(uin, state) {
      if (call?.uin === uin && state === ovConst.states.offline) hangUp();
    },
  };
}
