import { createHash, randomBytes } from "node:crypto";
import type { SecureContextOptions } from "node:tls";
import { crc32 } from "node:zlib";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { answer, type Call, type Client, type Commands, type Hub, Refusal } from "./hub.ts";
import {
  addPerson,
  findPerson,
  hasRight,
  lastChange,
  loginFits,
  type Person,
  personOf,
  setPassword,
} from "./people.ts";
import type { Store } from "./store.ts";
import type { UpdatePackage } from "./webService.ts";
import { utcText, utcTime } from "./wire.ts";

export interface SessionOptions {
  version: string;
  name: string;
  organisation: string;
  /** A password that every client must send in addition to the user's own. */
  serverPassword: string;
  /** The domain of a directory login, which precedes the slash. */
  domain: string;
  registration: boolean;
  robotName: string;
  /** 0 means no limit. */
  maxUploadMegabytes: number;
  /** How long people can change their own messages. */
  editMinutes: number;
  /** Certificate and key for clients that request TLS. If set, the web service uses HTTPS. */
  tls?: SecureContextOptions;
  ports: () => { web: number; ftp: number };
  updates: Record<string, UpdatePackage>;
  /** Client settings that an administrator has set for everyone. */
  settings: Record<string, string | number>;
}

const RIGHTS = 313;
const wrongPassword = 6;

/**
 * Commands for the login, in their order, and for the session. `onReady` is called when a client is ready for
 * conferences.
 */
export function sessionCommands(options: SessionOptions, onReady: (client: Client) => void): Commands {
  return {
    [CMD.cs_hello]: ({ client, data }) => {
      client.packed = data.flag("Packed");
      client.about = data.values;
      client.send(CMD.sc_accept_connection);
    },

    [CMD.cs_login]: (call) => {
      checkServerPassword(call);
      const { store, data } = call;
      const domain = data.text("Domain");
      const [uin, login, email] = [data.int("UIN"), data.text("Nick"), data.text("Email")];
      const named = login || email || (uin > 0 ? uin : "");
      const person =
        domain && domain.toLowerCase() !== options.domain.toLowerCase()
          ? undefined
          : findPerson(store, { uin, login, email });
      if (!person) throw new Refusal(CMD.Errors.UserNotExist, named);
      if (!loginFits(store, person.uin, data.text("Pass"))) throw new Refusal(CMD.Errors.WrongPassword);
      enter(call, person);
    },

    [CMD.cs_login_by_token]: (call) => {
      const { store, client, data } = call;
      const token = takeToken(store, data.text("Token"), client.socket.remoteAddress);
      const person = token && personOf(store, token.uin);
      if (!person) throw new Refusal(CMD.Errors.InvalidToken);
      if (token.place !== data.text("Client")) throw new Refusal(CMD.Errors.InvalidTokenAppType);
      enter(call, person);
    },

    [CMD.cs_register_new_user]: (call) => {
      checkServerPassword(call);
      const { store, client, data } = call;
      if (!options.registration) throw new Refusal(24);
      const login = data.text("Nick").trim();
      if (!login || findPerson(store, { login })) throw new Refusal(21, login);
      const uin = addPerson(store, {
        login,
        password: data.text("Pass"),
        email: data.text("Email"),
        sex: data.int("Gender"),
      });
      client.send(CMD.sc_registered, { UIN: uin });
      // The new user logs in on a new connection, and leaves it to the server to close this one.
      setTimeout(() => client.socket.end(), 5000).unref();
    },

    [CMD.cs_login_done]: ({ client }) => {
      if (client.ready) return;
      client.ready = true;
      onReady(client);
      client.send(CMD.sc_login_finish, { RobotNick: options.robotName, CID: client.cid });
    },

    [CMD.cs_ping]: () => {},
    [CMD.cs_pong]: () => {},
    [CMD.cs_ping2]: ({ client }) => client.send(CMD.sc_pong),
    [CMD.cs_quit]: ({ client }) => void client.socket.end(),

    [CMD.cs_create_token]: ({ store, client, data }) => {
      const token = randomBytes(32).toString("base64url");
      const kind = data.int("Type");
      const expires = utcTime(data.text("Expired"));
      store.run("DELETE FROM tokens WHERE expires < ?", Date.now());
      store.run(
        "INSERT INTO tokens VALUES (?, ?, ?, ?, ?, ?)",
        hashOf(token),
        client.uin,
        data.text("Where"),
        kind === 1 ? 1 : 0,
        Number.isNaN(expires) ? Date.now() + 86_400_000 : expires,
        data.flag("BindIP") ? (client.socket.remoteAddress ?? "") : "",
      );
      client.send(CMD.sc_token_created, { Where: data.text("Where"), Token: token, Type: kind });
    },

    [CMD.cs_set_account_password]: ({ store, client, data }) => {
      if (!loginFits(store, client.uin, data.text("OldPass"))) throw new Refusal(CMD.Errors.WrongPassword);
      setPassword(store, client.uin, data.text("NewPass"));
      store.run("DELETE FROM tokens WHERE uin = ?", client.uin);
    },

    // Only checks the caller's own password. Otherwise, users could guess those of others here.
    [CMD.cs_adm_check_user_pwd]: answer(CMD.sc_adm_check_user_pwd_state, ({ store, client, data }) => {
      const fits = data.int("UIN") === client.uin && loginFits(store, client.uin, data.text("Pwd"));
      return { Result: fits ? 0 : wrongPassword };
    }),

    [CMD.cs_stat]: answer(CMD.sc_serv_stat, () => ({})),
    [CMD.cs_get_options_preset]: answer(CMD.sc_apply_client_settings, () => options.settings),
    [CMD.cs_get_delayed_commands]: () => {},
  };

  function checkServerPassword({ data }: Call): void {
    if (options.serverPassword && data.text("ServPass") !== options.serverPassword) throw new Refusal(80);
  }

  function enter({ hub, store, client }: Call, person: Person): void {
    if (person.blocked) throw new Refusal(15, person.uin);
    // A client that has disconnected during the login would stay online forever.
    if (client.socket.destroyed) return;
    if (!hub.isOnline(person.uin)) {
      const followers = store.rows<{ owner: number }>("SELECT owner FROM follows WHERE uin = ?", person.uin);
      const those = followers.map(({ owner }) => owner);
      hub.tell(those, CMD.sc_online_notify, { UIN: person.uin });
    }
    hub.enter(client, person);
    client.send(CMD.sc_login, {
      UIN: person.uin,
      Nick: person.name,
      State: person.state,
      sid: client.sid,
      UsersID: lastChange(store),
      PvDlgIdx: person.list_index,
      TechID: 0,
      MaxUploadFileSize: options.maxUploadMegabytes,
      MaxSelfMsgEditTime: options.editMinutes,
      AutoAwayTime: 10,
      OptionsPresetCRC32: Object.keys(options.settings).length && crc32(JSON.stringify(options.settings)),
      OptionsPresetID: 0,
      Domain: "",
    });
    client.send(CMD.sc_get_all_rights, { RightsSet: rightsText(person) });
  }
}

/** Sends the server's first command of a session. */
export function hello(options: SessionOptions, hub: Hub, client: Client): void {
  const now = Date.now();
  const ports = options.ports();
  const required = (name: string) => (options.updates[name]?.required ? options.updates[name].version : undefined);
  client.send(CMD.sc_hello, {
    ID: hub.store.fact("server id", () => randomBytes(16).toString("hex").toUpperCase()),
    HWID: hub.store.fact("hardware id", () => randomBytes(16).toString("hex").toUpperCase()),
    PortNode: ports.web,
    HTTPS: options.tls !== undefined,
    PortFTP: ports.ftp,
    Registered: options.organisation,
    ServName: options.name,
    CID: client.cid,
    CurrentDT: `${utcText(now)}.${String(now % 1000).padStart(3, "0")}`,
    ServerVer: options.version,
    Win32NextUpdatePacketVer: required("updatewin32next.zip"),
    MacUpdatePacketVer: required("updatemac.zip"),
    LinuxUpdatePacketVer: required("updatelinux.zip"),
  });
}

export function rightsText(person: Person): string {
  return Array.from({ length: RIGHTS }, (_, index) => (hasRight(person, index + 1) ? "1" : "0")).join("");
}

const hashOf = (token: string) => createHash("sha256").update(token).digest("hex");

/** Returns the data of a valid token, or undefined. A one-time token is deleted. */
export function takeToken(
  store: Store,
  token: string,
  address: string | undefined,
): { uin: number; place: string } | undefined {
  const hash = hashOf(token);
  const row = store.row<{ uin: number; place: string; reusable: number; expires: number; address: string }>(
    "SELECT uin, place, reusable, expires, address FROM tokens WHERE hash = ?",
    hash,
  );
  if (!row || row.expires < Date.now()) return undefined;
  if (row.address && row.address !== address) return undefined;
  if (!row.reusable) store.run("DELETE FROM tokens WHERE hash = ?", hash);
  return row;
}
