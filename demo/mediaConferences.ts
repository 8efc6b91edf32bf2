import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { membersOf } from "./dialogs.ts";
import { answer, type Call, type Client, type Commands, type Hub, need } from "./hub.ts";
import { myConference } from "./messages.ts";
import type { RelayAccess } from "./relay.ts";

const { RS } = CMD;

/** A running voice conference (1), video conference (2) or webinar (3) inside a text conference. */
interface MediaConference {
  kind: number;
  invoker: number;
  people: Set<Client>;
}

const RIGHT_TO_START = [RS.QAllowCreateVoiceConf, RS.QAllowCreateVideoConf, RS.QAllowCreateWebinar] as const;

/**
 * Media conferences as far as the chat server knows them: that they run, who is in them, and what the members say to
 * each other about them. The service that forwards sound and pictures is not part of the demo.
 */
export function mediaConferenceCommands(
  hub: Hub,
  relay: RelayAccess,
): { commands: Commands; left: (client: Client) => void } {
  const running = new Map<number, MediaConference>();

  const participant = (client: Client, conference: MediaConference) => ({
    UIN: client.uin,
    CID: client.cid,
    Creator: client.uin === conference.invoker,
  });

  function announce(uid: number, conference: MediaConference, state: number, client: Client): void {
    if (state) hub.media.set(uid, conference);
    else hub.media.delete(uid);
    hub.tell(membersOf(hub.store, uid), CMD.sc_conf_status_change, {
      UID: uid,
      State: state,
      Type: conference.kind,
      Invoker: conference.invoker,
      CID: client.cid,
    });
  }

  function leave(uid: number, client: Client): void {
    const conference = running.get(uid);
    if (!conference?.people.delete(client)) return;
    const payload = { UID: uid, UIN: client.uin, CID: client.cid };
    for (const other of [...conference.people, client]) other.send(CMD.sc_media_conf_leave, payload);
    if (conference.people.size) return;
    running.delete(uid);
    announce(uid, conference, 0, client);
  }

  const commands: Commands = {
    [CMD.cs_create_media_conf]: (call) => {
      const uid = myConference(call, call.data.int("UID")).id;
      const kind = call.data.int("Type");
      const right = RIGHT_TO_START[kind - 1];
      if (!right || running.has(uid)) return;
      need(call, right);
      const conference = { kind, invoker: call.client.uin, people: new Set<Client>() };
      running.set(uid, conference);
      announce(uid, conference, kind, call.client);
    },

    [CMD.cs_media_conf_join]: (call: Call) => {
      const uid = myConference(call, call.data.int("UID")).id;
      const conference = running.get(uid);
      if (!conference) return;
      const payload = { ...participant(call.client, conference), UID: uid };
      for (const other of conference.people) other.send(CMD.sc_media_conf_user_joined, payload);
      conference.people.add(call.client);
      const { kind, invoker } = conference;
      call.client.send(CMD.sc_media_conf_join, { UID: uid, Type: kind, Invoker: invoker, IPList: [], ...relay });
    },

    [CMD.cs_get_media_conf_user_list]: answer(CMD.sc_media_conf_user_list, (call) => {
      const conference = running.get(myConference(call, call.data.int("UID")).id);
      return {
        Users: [...(conference?.people ?? [])].map((client) => participant(client, conference as MediaConference)),
      };
    }),

    [CMD.cs_media_conf_leave]: ({ client, data }) => leave(data.int("UID"), client),

    [CMD.cs_media_conf_close]: (call) => {
      const uid = myConference(call, call.data.int("UID")).id;
      const conference = running.get(uid);
      if (!conference) return;
      if (conference.invoker !== call.client.uin) need(call, RS.QAllowCloseMediaConf);
      running.delete(uid);
      announce(uid, conference, 0, call.client);
    },

    [CMD.cs_media_conf_broadcast]: ({ client, data }) => {
      const people = running.get(data.int("UID"))?.people;
      if (!people?.has(client)) return;
      const { i: _counter, ...values } = data.values;
      const payload = { ...values, UIN: client.uin, CID: client.cid };
      for (const other of people) if (other !== client) other.send(CMD.sc_media_conf_broadcast, payload);
    },
  };

  return { commands, left: (client) => [...running.keys()].forEach((uid) => void leave(uid, client)) };
}
