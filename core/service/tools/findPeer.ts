import { connect, isIP } from "node:net";
import { log, messageOf } from "../quorlConsole.ts";

const greeting = "220 Welcome to OV FTP Server";
const timeoutMs = 1000;
/** No computer has more addresses. Without a limit, a peer could make this client scan the network. */
const maxAddresses = 32;

/**
 * Returns the address at which a peer waits for this user's files. Most addresses that the peer lists can't be reached
 * from here, and some may belong to another computer. Throws if none works.
 */
export async function checkInterfaces(addresses: string[], port: number, myUIN: number): Promise<string> {
  for (const address of addresses
    .map((address) => address.trim())
    .filter(isIP)
    .slice(0, maxAddresses)) {
    try {
      await check(address, port, myUIN);
      return address;
    } catch (failure) {
      log(`Check ip err: ${messageOf(failure)}`);
    }
  }
  throw Object.assign(new Error("No address of the other side leads to it"), { code: "NO_DIRECT_WAY" });
}

function check(host: string, port: number, myUIN: number): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const socket = connect({ host, port });
  let received = "";
  let isCheckSent = false;
  socket.setEncoding("utf8").setTimeout(timeoutMs, () => socket.destroy(new Error(`${host}:${port} doesn't answer`)));
  socket.on("data", (text) => {
    received = (received + text).slice(-4096);
    if (isCheckSent && received.trimStart().startsWith("OK\r\n")) {
      resolve();
      socket.destroy();
    } else if (!isCheckSent && received.includes(greeting)) {
      isCheckSent = true;
      received = "";
      socket.write(`ORVANECHECK ${myUIN}\r\n`);
    }
  });
  socket.on("error", reject);
  socket.on("close", () => reject(new Error(`${host}:${port} expects no files from this user`)));
  return promise;
}
