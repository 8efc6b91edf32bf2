import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";

/** Clients ask the local network for servers on this port, whatever port the servers use for talking. */
const DISCOVERY_PORT = 2004;
const QUESTION = "FindOrvane";

/**
 * Answers the clients that look for servers on the local network, with what a server list needs to know. The question
 * comes to a broadcast address, so the socket listens on all; a server that only this machine reaches answers only it.
 */
export async function answerDiscovery(
  host: string,
  description: () => object,
  log: (line: string) => void,
): Promise<Socket> {
  const onlyHere = host.startsWith("127.");
  const socket = createSocket({ type: "udp4", reuseAddr: true });
  socket.on("message", (message, { address, port }) => {
    const heard = message.toString("latin1") === QUESTION && (!onlyHere || address.startsWith("127."));
    if (heard) socket.send(JSON.stringify(description()), port, address);
  });
  socket.bind(DISCOVERY_PORT);
  // Without it the server is found by its address alone.
  await once(socket, "listening").catch((error: Error) => log(`no discovery: ${error.message}`));
  socket.on("error", (error) => log(`discovery: ${error.message}`));
  return socket;
}
