import { CMD } from "../core/client/modules/cmd/cmd.ts";
import {
  ACCESS_DENIED,
  answer,
  type Call,
  type Client,
  type ClockRequest,
  type Commands,
  type Hub,
  need,
  Refusal,
} from "./hub.ts";
import {
  changedPeople,
  changePerson,
  changePicture,
  directoryRecord,
  type Person,
  personOf,
  pictureOf,
  searchPeople,
} from "./people.ts";
import { utcText } from "./wire.ts";

const { RS, userStates } = CMD;

/** The fields of a profile, by their names in the user card. If a client sends others, they are dropped. */
const CARD_FIELDS: Record<string, string> = {
  FIRSTNAME: "FirstName",
  MIDDLENAME: "MiddleName",
  LASTNAME: "LastName",
  WORK_COMPANYNAME: "WorkCompanyName",
  WORK_POSITION: "WorkPosition",
  WORK_DIVDEPT: "WorkDept",
  WORK_OFFICE: "WorkOffice",
  WORK_PHONE: "WorkPhone",
  WORK_FAX: "WorkFax",
  WORK_PAGER: "WorkPager",
  WORK_CITY: "WorkCity",
  WORK_STREETADDRESS: "WorkStreetAddress",
  WORK_STATE: "WorkState",
  WORK_ZIP: "WorkZIP",
  WORK_COUNTRY: "WorkCountry",
  WORK_WWW: "WorkWWW",
  HOME_BIRTHDAY: "Birthday",
  HOME_MARITALSTATUS: "MaritalStatus",
  HOME_PHONE: "HomePhone",
  HOME_FAX: "HomeFax",
  HOME_CELLULAR: "HomeCellular",
  HOME_STREETADDRESS: "HomeStreetAddress",
  HOME_CITY: "HomeCity",
  HOME_STATE: "HomeState",
  HOME_ZIP: "HomeZIP",
  HOME_COUNTRY: "HomeCountry",
  HOME_WWW: "HomeWWW",
};

/** Fields of the profile that only an administrator can change. */
const FIXED_FIELDS = new Set(["UIN", "DisplayNick", "WorkPosition", "WorkDept"]);
const MAX_PICTURE_BYTES = 512 * 1024;

function known({ store }: Call, uin: number): Person {
  const person = personOf(store, uin);
  if (!person) throw new Refusal(CMD.Errors.UserNotExist, uin);
  return person;
}

function cardField(hub: Hub, person: Person, profile: Record<string, string>, field: string): string | number {
  const [client] = hub.clients(person.uin);
  switch (field) {
    case "UIN":
      return person.uin;
    case "DISPLAYNAME":
      return person.name;
    case "INTERNALNICKNAME":
      return person.login;
    case "SEX":
      return person.sex;
    case "EMAIL":
      return person.email;
    case "STATE":
      return hub.stateOf(person);
    case "CLIENTVERSION":
      return String(client?.about.Ver ?? "");
    case "COMPUTER_NET_NAME":
      return String(client?.about.NetName ?? "");
    default:
      return profile[CARD_FIELDS[field] ?? ""] ?? "";
  }
}

function card(hub: Hub, person: Person, fields: string): Record<string, string | number> {
  const profile = JSON.parse(person.profile) as Record<string, string>;
  const names = fields.split(",").map((field) => field.trim().toUpperCase());
  return Object.fromEntries(names.filter(Boolean).map((name) => [name, cardField(hub, person, profile, name)]));
}

/** Sends the caller's changed record to the clients, by default to all. */
function announce({ hub, store, client }: Call, clients = hub.everyone()): void {
  const record = [directoryRecord(store, client.uin)];
  for (const other of clients) if (other.ready) other.send(CMD.sc_users_changeid_data, record);
}

/** Timeout in milliseconds for a request to another person's client. */
const CLOCK_TIMEOUT_MS = 3000;

function askClock({ hub, store, client, data }: Call): void {
  const request: ClockRequest = { uin: data.int("UIN") };
  const device = hub.clients(request.uin).find(({ ready }) => ready);
  const isPlayed = (personOf(store, request.uin)?.presence ?? userStates.offline) !== userStates.offline;
  // Without a client, a person's local time is unknown.
  if (!device && !isPlayed) return;
  client.clocks.push(request);
  if (device) {
    device.send(CMD.sc_get_remote_uin_current_time, { UINFrom: client.uin, CIDFrom: client.cid });
    setTimeout(() => answerClock(client, request, ""), CLOCK_TIMEOUT_MS).unref();
  } else {
    answerClock(client, request, utcText(Date.now()));
  }
}

/** Sends answers in the order of the requests: an early answer waits for those before it. */
function answerClock(asker: Client, request: ClockRequest | undefined, time: string): void {
  if (request) request.time ??= time;
  while (asker.clocks[0]?.time !== undefined) {
    const first = asker.clocks.shift();
    asker.send(CMD.sc_user_current_time, { UIN: first?.uin, DateTime: first?.time });
  }
}

export const directoryCommands: Commands = {
  [CMD.cs_get_fresh_users_data]: ({ store, client, data }) => {
    client.send(CMD.sc_users_changeid_data, changedPeople(store, data.int("UsersID")));
  },

  [CMD.cs_get_users_changeid_data]: ({ store, client, data }) => {
    client.send(
      CMD.sc_users_changeid_data,
      data.ints("UINS").map((uin) => directoryRecord(store, uin)),
    );
  },

  [CMD.cs_get_user_avatars]: ({ store, client, data }) => {
    const pictures = data.ints("UINS").map((uin) => ({
      UIN: uin,
      CRC32: personOf(store, uin)?.picture_sum ?? 0,
      Data: pictureOf(store, uin),
      Width: data.int("Width"),
      Height: data.int("Height"),
    }));
    client.send(CMD.sc_users_avatars, pictures);
  },

  [CMD.cs_find_users]: answer(CMD.sc_find_users_list, ({ hub, store, data }) => {
    const fields = data.text("Fields");
    const found = searchPeople(store, data.text("SeachSt"), data.int("Limit"));
    return { ...Object.fromEntries(found.map((person) => [person.uin, card(hub, person, fields)])), Fields: fields };
  }),

  [CMD.cs_get_users_list]: answer(CMD.sc_users_list, ({ hub, store, data }) => {
    const listed = data.text("ListType") === "3" ? new Set(data.ints("UINS")) : undefined;
    const people = changedPeople(store, 0).filter(({ UIN }) => !listed || listed.has(UIN));
    const states = hub.states();
    const online = data.text("ListType") === "1" ? people.filter(({ UIN }) => states.has(UIN)) : people;
    return Object.fromEntries(online.map(({ UIN, DisplayName }) => [UIN, { UIN, Nick: DisplayName }]));
  }),

  [CMD.cs_get_uin_info]: answer(CMD.sc_get_uin_info, (call) => {
    const person = known(call, call.data.int("UIN"));
    return {
      ...(JSON.parse(person.profile) as object),
      UIN: person.uin,
      Nick: person.name,
      DisplayNick: person.name,
      Sex: person.sex,
      Email: person.email,
    };
  }),

  [CMD.cs_set_uin_info]: (call) => {
    need(call, RS.QUserDetailsChange);
    const { store, client, data } = call;
    const person = known(call, client.uin);
    const profile = JSON.parse(person.profile) as Record<string, string>;
    for (const name of Object.keys(data.values)) {
      if (Object.values(CARD_FIELDS).includes(name) && !FIXED_FIELDS.has(name)) profile[name] = data.text(name);
    }
    const changed = {
      ...person,
      name: data.text("Nick").trim() || person.name,
      email: data.has("Email") ? data.text("Email") : person.email,
      sex: data.has("Sex") ? data.int("Sex") : person.sex,
    };
    changePerson(store, changed, profile);
    // For the caller, this is the confirmation.
    announce(call);
  },

  [CMD.cs_get_uin_foto]: answer(CMD.sc_user_foto, ({ store, data }) => {
    const uin = data.int("UIN");
    return { UIN: uin, CRC32: personOf(store, uin)?.picture_sum ?? 0, Foto: pictureOf(store, uin) };
  }),

  [CMD.cs_set_uin_foto]: (call) => {
    const picture = Buffer.from(call.data.text("Buf"), "base64");
    const isJpeg = picture[0] === 0xff && picture[1] === 0xd8;
    if (picture.length && (!isJpeg || picture.length > MAX_PICTURE_BYTES)) throw new Refusal(ACCESS_DENIED);
    changePicture(call.store, call.client.uin, picture.length ? picture : null);
    const others = call.hub.everyone().filter((other) => other !== call.client);
    announce(call, others);
  },

  [CMD.cs_get_private_info]: answer(CMD.sc_private_info, (call) => {
    const person = known(call, call.data.int("UIN"));
    return card(call.hub, person, `DISPLAYNAME,SEX,UIN,${call.data.text("What")}`);
  }),

  [CMD.cs_get_online_users_states]: answer(CMD.sc_online_users_states, ({ hub }) => {
    const states = [...hub.states()];
    const those = (...wanted: number[]) =>
      states
        .filter(([, state]) => wanted.includes(state))
        .map(([uin]) => uin)
        .join(",");
    return {
      Free: those(userStates.online, userStates.webOnline),
      Away: those(userStates.away),
      DND: those(userStates.dnd),
    };
  }),

  [CMD.cs_set_state]: ({ hub, store, client, data }) => {
    const state = data.int("State");
    if (!(Object.values(userStates) as number[]).includes(state)) return;
    store.run("UPDATE people SET state = ? WHERE uin = ?", state, client.uin);
    const others = hub.everyone().filter((other) => other.uin !== client.uin && other.ready);
    for (const other of others) other.send(CMD.sc_user_state, { UIN: client.uin, State: state });
  },

  [CMD.cs_set_user_online_notify]: ({ store, client, data }) => {
    const [owner, uin] = [client.uin, data.int("UIN")];
    if (data.flag("On")) store.run("INSERT OR IGNORE INTO follows (owner, uin) VALUES (?, ?)", owner, uin);
    else store.run("DELETE FROM follows WHERE owner = ? AND uin = ?", owner, uin);
  },

  [CMD.cs_get_remote_uin_current_time]: askClock,
  [CMD.cs_send_my_current_time]: ({ hub, client, data }) => {
    const asker = hub.clients(data.int("UINTo")).find(({ cid }) => cid === data.text("CIDTo"));
    const request = asker?.clocks.find(({ uin, time }) => uin === client.uin && time === undefined);
    if (asker) answerClock(asker, request, data.text("DateTime"));
  },

  [CMD.cs_get_user_computer_info]: answer(CMD.sc_user_computer_info, (call) => {
    need(call, RS.QAllowSysInfoView);
    const clients = call.hub.clients(call.data.int("UIN"));
    return {
      Data: clients.map(({ cid, socket, about }) => ({
        Client: about.Client,
        MAC: about.MAC,
        CID: cid,
        NetName: about.NetName,
        Reflink: "",
        IP: socket.remoteAddress ?? "",
        UserAgent: about.NodeUserAgent ?? "",
        HardwareID: about.HardwareID,
      })),
    };
  }),

  [CMD.cs_get_active_window_caption]: answer(CMD.sc_user_active_window_caption, ({ data }) => ({
    UINFrom: data.int("UIN"),
    AppName: "",
    Caption: "",
  })),

  [CMD.cs_get_depts_list]: answer(CMD.sc_dept_list, ({ store }) => {
    const sql = "SELECT DISTINCT profile ->> 'WorkDept' AS name FROM people WHERE name IS NOT NULL ORDER BY 1";
    return store.rows<{ name: string }>(sql).map(({ name }) => name);
  }),
};
