/** The client's sounds. Their files lie in the profile, where users can replace them. */
import type { ClientSettings } from "../../../source/service/clientSettings.ts";
import { ovConst } from "../../../source/service/ovConst.ts";
import type { RootScope } from "../other/ovComponents.ts";

interface SoundRow {
  /** The ID of the audio element. */
  id: string;
  file: string;
  /** The setting that switches the sound on. */
  setting: keyof ClientSettings;
  /** Whether the sound repeats until it is stopped. */
  repeats?: boolean;
}

const sounds = {
  /** The ringing that a caller hears. */
  Call: { id: "Sound_Ring", file: "mediaincomingcall.mp3", setting: "SoundsSndMediaCall", repeats: true },
  /** The ringtone of an incoming call. */
  Receive: { id: "Sound_Calling", file: "mediacall.mp3", setting: "SoundsSndMediaIncomingCall", repeats: true },
  Reject: { id: "Sound_End", file: "mediaendcall.mp3", setting: "SoundsSndMediaCallReject" },
  /** Sounds like `End`, but has a setting of its own. */
  Busy: { id: "Sound_Reject", file: "mediabusy.mp3", setting: "SoundsSndMediaBusy" },
  End: { id: "Sound_Busy", file: "mediabusy.mp3", setting: "SoundsSndMediaEndCall" },
  Private: { id: "Sound_Private", file: "private.mp3", setting: "SoundsSndPrivate" },
  ConfMsg: { id: "Sound_ConfMsg", file: "chat.mp3", setting: "SoundsSndChat" },
  JoinConf: { id: "Sound_JoinConf", file: "join.mp3", setting: "SoundsSndJoin" },
  LeaveConf: { id: "Sound_LeaveConf", file: "leave.mp3", setting: "SoundsSndLeave" },
  EnterBtn: { id: "Sound_EnterBtn", file: "chatret.mp3", setting: "SoundsSndChatRet" },
  Typing: { id: "Sound_Typing", file: "chattype.mp3", setting: "SoundsSndChatType" },
  DeleteAct: { id: "Sound_DeleteAct", file: "chatbs.mp3", setting: "SoundsSndChatBS" },
  BBS: { id: "Sound_BBS", file: "newmsg.mp3", setting: "SoundsSndNewMsg" },
  BEEP: { id: "Sound_BEEP", file: "signal.mp3", setting: "SoundsSndSignal" },
  Broadcast: { id: "Sound_Broadcast", file: "broadcast.mp3", setting: "SoundsSndBroadcast" },
  FilesRequest: { id: "Sound_FilesRequest", file: "filesrequest.mp3", setting: "SoundsSndFilesExchangeRequest" },
  FilesDone: { id: "Sound_FilesDone", file: "filesdone.mp3", setting: "SoundsSndFilesExchangeDone" },
} as const satisfies Record<string, SoundRow>;

export type Sound = keyof typeof sounds;

declare module "../other/ovComponents.ts" {
  interface PageEvents {
    /** Plays a sound from its start, unless the user has switched it off. */
    playSound(sound: Sound): void;
    /** Stops a sound, or all sounds if none is given. */
    stopSound(sound?: Sound): void;
  }
}

export function ovPlaySound(root: RootScope): void {
  const elements = new Map<Sound, HTMLAudioElement>();
  /** Sounds that were requested while their file was loading, and haven't been stopped since. */
  const pending = new Set<Sound>();
  let folder: Promise<string> | undefined;

  async function play(sound: Sound): Promise<void> {
    const { setting }: SoundRow = sounds[sound];
    if (Number(ovConst.ClientSettings.SoundsAllSoundsOff) || !Number(ovConst.ClientSettings[setting])) return;
    pending.add(sound);
    try {
      const element = elements.get(sound) ?? (await load(sound));
      if (!pending.delete(sound)) return;
      element.currentTime = 0;
      await element.play();
    } catch (failure) {
      // Only logged: a missing file or loudspeaker needs no error message.
      console.log(`No sound "${sound}": ${(failure as Error).message}`);
    }
  }

  async function load(sound: Sound): Promise<HTMLAudioElement> {
    folder ??= window.orvaneHost.invoke("get-profile-address");
    const { id, file, repeats = false }: SoundRow = sounds[sound];
    const source = `${await folder}/sounds/${file}`;
    const known = elements.get(sound);
    if (known) return known;
    const element = document.createElement("audio");
    Object.assign(element, { id, loop: repeats, src: source });
    document.body.append(element);
    elements.set(sound, element);
    return element;
  }

  root.$on("playSound", (_event, [sound]) => void play(sound));
  root.$on("stopSound", (_event, [only]) => {
    if (only) pending.delete(only);
    else pending.clear();
    for (const [sound, element] of elements) {
      if (only && sound !== only) continue;
      element.pause();
      element.currentTime = 0;
    }
  });
}
