import { readFileSync } from "node:fs";
import { type AddressInfo, createConnection, createServer, type Server } from "node:net";
import { WriteFile } from "./service/files.ts";
import { listenFrom } from "./service/net.ts";
import { log, warn } from "./service/quorlConsole.ts";

/**
 * Ensures one running client per profile. The running client listens on the loopback interface and writes its random
 * ID, its port and its desktop to "logs/pid" in the profile. A second start connects to that port and sends the ID. If
 * the ID is confirmed, the running client shows its window and the second start exits before it touches the profile's
 * database. From another desktop, the second start can also ask the running client to quit and take over. Not needed on
 * macOS.
 */

/** The first of the ports that are tried. */
const startLocalPort = 32019;
const answerTimeoutMs = 5000;

interface PidFile {
  id: string;
  port: number;
  /** The X display of the running client; undefined if an earlier version wrote the file. */
  desktop: string | undefined;
}

/** Sent after the ID, this asks the running client to quit. */
export const quitOrder = " leave";

/** The X display without its screen number. Empty on Windows, which has no stable name for a desktop. */
const currentDesktop = (): string => (process.env.DISPLAY ?? "").replace(/\.\d+$/, "");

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

/** Whether the running client's window is on another desktop of this computer, such as one left open at work. */
export function isOnOtherDesktop(pidPath: string): boolean {
  const desktop = readPidFile(pidPath)?.desktop;
  return Boolean(desktop && currentDesktop()) && desktop !== currentDesktop();
}

/**
 * Asks the running client of this profile to show its window. Resolves to false if there is none, so that this start
 * can go on, and to undefined if a process accepted the connection but didn't answer in time.
 */
export function callRunningInstance(pidPath: string, order: "" | typeof quitOrder = ""): Promise<boolean | undefined> {
  const pid = readPidFile(pidPath);
  const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
  if (!pid) return Promise.resolve(false);
  const socket = createConnection(pid.port, "127.0.0.1", () => socket.write(pid.id + order));
  const finish = (isRunning?: boolean): void => {
    clearTimeout(timer);
    socket.destroy();
    resolve(isRunning);
  };
  const timer = setTimeout(finish, answerTimeoutMs);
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

/**
 * Listens for later starts with the same profile. Calls `show` to bring the window forward, or `end` if a start on
 * another desktop takes over. Returns undefined if no port is free.
 */
export async function listenForStarts(
  pidPath: string,
  id: string,
  show: () => void,
  end = show,
): Promise<Server | undefined> {
  const server = createServer((socket) => {
    socket.on("error", (failure) => warn(`localSRV.socket: ${failure.message}`));
    socket.once("data", (text) => {
      const request = text.toString();
      log(`localSRV: ${request.slice(0, 100)}`);
      const act = request === id ? show : request === id + quitOrder ? end : undefined;
      socket.end(act ? "OK" : "FAIL");
      act?.();
    });
  });
  // On a computer that many users share, each with their own client, the first ports may all be in use.
  const isListening =
    (await listenFrom(server, startLocalPort, 10, "127.0.0.1")) || (await listenFrom(server, 0, 0, "127.0.0.1"));
  if (!isListening) return undefined;
  server.on("error", (failure) => warn(`localSRV: ${failure.message}`));
  const { port } = server.address() as AddressInfo;
  await WriteFile(pidPath, `${id}\r\n${port}\r\n${currentDesktop()}`);
  log(`Later starts call at port ${port}`);
  return server;
}
