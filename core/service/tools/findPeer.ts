import { connect, isIP } from "node:net";
import { log, messageOf } from "../quorlConsole.ts";

const greeting = "220 Welcome to OV FTP Server";
const answerTime = 1000;
/** No computer has more addresses. Without a limit, a peer could make this client scan the network. */
const mostAddresses = 32;

/**
 * Returns the address at which a peer waits for this user's files. Most addresses that the peer lists can't be reached
 * from here, and some may belong to another computer. Throws if none works.
 */
export async function checkInterfaces(addresses: string[], port: number, myUIN: number): Promise<string> {
  for (const address of addresses
    .map((address) => address.trim())
    .filter(isIP)
    .slice(0, mostAddresses)) {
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
  let heard = "";
  let isAsked = false;
  socket.setEncoding("utf8").setTimeout(answerTime, () => socket.destroy(new Error(`${host}:${port} doesn't answer`)));
  socket.on("data", (text) => {
    heard = (heard + text).slice(-4096);
    if (isAsked && heard.trimStart().startsWith("OK\r\n")) {
      resolve();
      socket.destroy();
    } else if (!isAsked && heard.includes(greeting)) {
      isAsked = true;
      heard = "";
      socket.write(`ORVANECHECK ${myUIN}\r\n`);
    }
  });
  socket.on("error", reject);
  socket.on("close", () => reject(new Error(`${host}:${port} expects no files from this user`)));
  return promise;
}
