/*
 * Runs voice, video and webinar sessions inside text conferences. Creating one puts it in
 * `running`, which all handlers share, under the ID of its text conference. Clients then join it,
 * exchange signals with its `MediaRoom` and broadcast their states to each other. It ends when the
 * last member leaves or when somebody closes it, and both ways go through `end`. Start and end are
 * announced to the whole text conference and recorded in its dialog.
 */
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { dialogOf, membersOf, post } from "./dialogs.ts";
import { answer, type Call, type Client, type Commands, type Hub, need } from "./hub.ts";
import { MediaRoom } from "./mediaService.ts";
import { myConference } from "./messages.ts";
import type { RelayAccess } from "./relay.ts";
import { Fields } from "./wire.ts";

const { RS, msgType } = CMD;

/** A running voice conference (1), video conference (2) or webinar (3) inside a text conference. */
interface MediaConference {
  kind: number;
  invoker: number;
  /**
   * Keyed by connection, not by person. `since` is the start of the current stay, and finished
   * stays are added up in `durations`.
   */
  people: Map<Client, { hasSound: boolean; hasVideo: boolean; since: number }>;
  began: number;
  /** How long each person has been there, in milliseconds. */
  durations: Map<number, number>;
  /** Forwards the members' sound and video. */
  room: MediaRoom;
}

/**
 * Indexed by kind minus 1, so kind 2 needs the second right. Kinds outside 1 to 3 find
 * `undefined`, which the create command ignores.
 */
const RIGHT_TO_START = [RS.QAllowCreateVoiceConf, RS.QAllowCreateVideoConf, RS.QAllowCreateWebinar] as const;

const webinar = 3;

/** Messages with which members report their microphone and camera. The server needs them for its list of members. */
const stateCodes: Record<string, { hasSound?: boolean; hasVideo?: boolean }> = {
  "0017": { hasSound: false },
  "0018": { hasSound: true },
  "0030": { hasVideo: true },
  "0031": { hasVideo: false },
};

/**
 * Media conferences: their start and end, their members, and the messages to other members and to the media service.
 */
export function mediaConferenceCommands(
  hub: Hub,
  relay: RelayAccess,
): { commands: Commands; left: (client: Client) => void } {
  const running = new Map<number, MediaConference>();

  // The defaults serve a client that is about to join: it isn't in `people` yet, and they equal
  // the values that it is given there.
  const participant = (client: Client, conference: MediaConference) => ({
    UIN: client.uin,
    CID: client.cid,
    Audio: conference.people.get(client)?.hasSound ?? true,
    Video: conference.people.get(client)?.hasVideo ?? false,
    Creator: client.uin === conference.invoker,
  });

  // `state` is the kind while the conference runs and 0 at its end. `hub.media` changes before the
  // message goes out, so both agree.
  function announce(uid: number, conference: MediaConference, state: number, client: Client): void {
    if (state) hub.media.set(uid, conference);
    else hub.media.delete(uid);
    hub.tell(membersOf(hub.store, uid), CMD.sc_conf_status_change, {
      UID: uid,
      State: state,
      Invoker: String(conference.invoker),
      CID: client.cid,
    });
  }

  /** Records the conference in its dialog, like a call. Clients show no such record of a webinar. */
  function record(uid: number, { kind, invoker, began, durations }: MediaConference, type: number): void {
    const dialog = dialogOf(hub.store, uid);
    if (!dialog || kind === webinar) return;
    const seconds = (time: number) => Math.round(time / 1000);
    const Users = [...durations].map(([UIN, duration]) => ({
      UIN,
      Invoker: UIN === invoker,
      Duration: seconds(duration),
    }));
    // Times are rounded from milliseconds, so 90,400 becomes 90. In the start record, `durations`
    // is still empty, and so is `Users`.
    post(hub, dialog, invoker, type, JSON.stringify({ Type: kind, Duration: seconds(Date.now() - began), Users }));
  }

  // Ends one client's stay, and does nothing if the client isn't a member, so callers needn't
  // check. Stays add up per person: 60,000 ms, a break and another 30,000 ms give 90,000.
  function leave(uid: number, client: Client): void {
    const conference = running.get(uid);
    const member = conference?.people.get(client);
    if (!conference || !member) return;
    const { people, durations, room } = conference;
    durations.set(client.uin, (durations.get(client.uin) ?? 0) + Date.now() - member.since);
    people.delete(client);
    room.leave(client);
    const payload = { UIN: client.uin, CID: client.cid };
    // The client was removed from `people` above, so it is added here to get the confirmation too.
    for (const other of [...conference.people.keys(), client]) other.send(CMD.sc_media_conf_leave, payload);
    if (!conference.people.size) end(uid, conference, client);
  }

  function end(uid: number, conference: MediaConference, client: Client): void {
    running.delete(uid);
    conference.room.close();
    // After a close, members may still be present and their current stays must be counted before
    // the record is written. After the last leave, `people` is empty and nothing is counted twice.
    for (const [{ uin }, { since }] of conference.people) {
      conference.durations.set(uin, (conference.durations.get(uin) ?? 0) + Date.now() - since);
    }
    announce(uid, conference, 0, client);
    record(uid, conference, msgType.MEDIA_CONF_CLOSE);
  }

  const commands: Commands = {
    [CMD.cs_create_media_conf]: (call) => {
      const uid = myConference(call, call.data.int("UID")).id;
      const kind = call.data.int("Type");
      const right = RIGHT_TO_START[kind - 1];
      if (!right || running.has(uid)) return;
      need(call, right);
      const room = new MediaRoom(kind === webinar, hub.log);
      const conference: MediaConference = {
        kind,
        invoker: call.client.uin,
        people: new Map(),
        room,
        began: Date.now(),
        durations: new Map(),
      };
      // The creator isn't a member yet, and has to join like everyone else.
      running.set(uid, conference);
      announce(uid, conference, kind, call.client);
      record(uid, conference, msgType.MEDIA_CONF_START);
    },

    [CMD.cs_media_conf_join]: (call: Call) => {
      const uid = myConference(call, call.data.int("UID")).id;
      const conference = running.get(uid);
      if (!conference) return;
      const payload = participant(call.client, conference);
      // A client that joins again is still in `people`, and must not be told about itself.
      for (const other of conference.people.keys()) {
        if (other !== call.client) other.send(CMD.sc_media_conf_user_joined, payload);
      }
      const { kind, people, room } = conference;
      people.set(call.client, { hasSound: true, hasVideo: false, since: Date.now() });
      // The room sends its signals through this callback, which adds the conference ID for the
      // client.
      room.enter(call.client, call.client.uin, (cmd, Data) => {
        call.client.send(CMD.sc_media_conf, { UID: uid, cmd, Data });
      });
      call.client.send(CMD.sc_media_conf_join, { UID: String(uid), Type: kind, IPList: [], ...relay });
      // After a reconnect, the lost connection may not have been noticed here. The person must not be a member twice.
      for (const earlier of people.keys()) {
        // This has to come after the new connection is in `people`. Otherwise the reconnect of a
        // sole member would empty the conference and end it.
        if (earlier !== call.client && earlier.uin === call.client.uin) leave(uid, earlier);
      }
    },

    [CMD.cs_get_media_conf_user_list]: answer(CMD.sc_media_conf_user_list, (call) => {
      const conference = running.get(myConference(call, call.data.int("UID")).id);
      return {
        Users: [...(conference?.people.keys() ?? [])].map((client) =>
          participant(client, conference as MediaConference),
        ),
      };
    }),

    [CMD.cs_media_conf_leave]: ({ client, data }) => leave(data.int("UID"), client),

    [CMD.cs_media_conf_close]: (call) => {
      const uid = myConference(call, call.data.int("UID")).id;
      const conference = running.get(uid);
      if (!conference) return;
      // Whoever started the conference may close it without this right, from any of their devices.
      if (conference.invoker !== call.client.uin) need(call, RS.QAllowCloseMediaConf);
      end(uid, conference, call.client);
    },

    [CMD.cs_media_conf]: ({ client, data }) => {
      const conference = running.get(data.int("UID"));
      if (!conference?.people.has(client)) return;
      conference.room.onSignal(client, { cmd: data.text("cmd"), data: new Fields(data.object("Data")).values });
    },

    [CMD.cs_media_conf_broadcast]: ({ client, data }) => {
      const people = running.get(data.int("UID"))?.people;
      const member = people?.get(client);
      if (!people || !member) return;
      // Changes the entry in `people` itself. "0030" sets only `hasVideo`, and a code that isn't
      // in the table changes nothing but is still passed on.
      Object.assign(member, stateCodes[data.text("cmd")]);
      const { i: _counter, ...values } = data.values;
      // The sender's numbers come last, so they replace any `UIN` or `CID` in the client's own
      // data.
      const payload = { ...values, UIN: client.uin, CID: client.cid };
      for (const other of people.keys()) if (other !== client) other.send(CMD.sc_media_conf_broadcast, payload);
    },
  };

  // For a client that is gone: it leaves every conference it was in. The keys are copied first
  // because `leave` may delete entries from `running`.
  return { commands, left: (client) => [...running.keys()].forEach((uid) => void leave(uid, client)) };
}
