import { readFileSync } from "node:fs";
import { type AddressInfo, createConnection, createServer, type Server } from "node:net";
import { WriteFile } from "./service/files.ts";
import { listenFrom } from "./service/net.ts";
import { log, warn } from "./service/quorlConsole.ts";

/**
 * One host runs per profile. It listens on the loopback network, and the file "logs/pid" of the profile tells where: an id
 * of its own, the port, and the desktop of its window. A second start asks there whether the one with this id answers; then
 * that one shows its window and the second start ends, before it has touched the profile's database. From another desktop
 * it can also have the running one leave, and take its place. macOS needs none of this.
 */
const startLocalPort = 32019;
const answerTime = 5000;

interface PidFile {
  id: string;
  port: number;
  /** Where it is seen; nothing for a client of an earlier version. */
  desktop: string | undefined;
}

/** Sent after the id, it ends the running instance. */
export const leave = " leave";

/** Of this start. Its screens count as one; Windows has no name for it that stays the same. */
const ownDesktop = (): string => (process.env.DISPLAY ?? "").replace(/\.\d+$/, "");

function readPidFile(path: string): PidFile | undefined {
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch {
    return undefined;
  }
  const [id = "", port = "", desktop] = text.split("\r\n");
  if (id && Number(port) > 0 && Number(port) < 65_536) return { id, port: Number(port), desktop };
  log("No pid");
  return undefined;
}

/** Whether the running instance shows itself on another desktop of this computer, such as the one that was left at work. */
export function isOnOtherDesktop(pidPath: string): boolean {
  const desktop = readPidFile(pidPath)?.desktop;
  return Boolean(desktop && ownDesktop()) && desktop !== ownDesktop();
}

/**
 * Asks the running instance of this profile to show itself. False when there is none: this start may go on. Nothing when
 * somebody has taken the call and doesn't answer.
 */
export function callRunningInstance(pidPath: string, order: "" | typeof leave = ""): Promise<boolean | undefined> {
  const pid = readPidFile(pidPath);
  const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
  if (!pid) return Promise.resolve(false);
  const socket = createConnection(pid.port, "127.0.0.1", () => socket.write(pid.id + order));
  const finish = (isRunning?: boolean): void => {
    clearTimeout(timer);
    socket.destroy();
    resolve(isRunning);
  };
  const timer = setTimeout(finish, answerTime);
  socket.once("data", (answer) => {
    log(`data: ${answer}`);
    finish(answer.toString() === "OK");
  });
  socket.on("error", (failure) => {
    log(`showPrev: ${failure.message}`);
    finish(false);
  });
  socket.on("close", () => finish(false));
  return promise;
}

/** Waits for later starts with the same profile; `show` brings the window forward. Without a free port nobody waits. */
export async function listenForStarts(
  pidPath: string,
  id: string,
  show: () => void,
  end = show,
): Promise<Server | undefined> {
  const server = createServer((socket) => {
    socket.on("error", (failure) => warn(`localSRV.socket: ${failure.message}`));
    socket.once("data", (text) => {
      log(`localSRV: ${text}`);
      const heard = text.toString();
      const act = heard === id ? show : heard === id + leave ? end : undefined;
      socket.end(act ? "OK" : "FAIL");
      act?.();
    });
  });
  // On a computer that many people share, each with a client of his own, these are soon taken.
  const isListening =
    (await listenFrom(server, startLocalPort, 10, "127.0.0.1")) || (await listenFrom(server, 0, 0, "127.0.0.1"));
  if (!isListening) return undefined;
  server.on("error", (failure) => warn(`localSRV: ${failure.message}`));
  const { port } = server.address() as AddressInfo;
  await WriteFile(pidPath, `${id}\r\n${port}\r\n${ownDesktop()}`);
  log(`Later starts call at port ${port}`);
  return server;
}
