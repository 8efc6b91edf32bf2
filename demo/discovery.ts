import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";

/** Clients search the local network on this port, whichever port a server uses for its connections. */
const DISCOVERY_PORT = 2004;
const SEARCH_MESSAGE = "FindOrvane";

/**
 * Answers clients that search for servers on the local network. They send a broadcast, so the socket listens on all
 * addresses. A server on a loopback address only answers this computer.
 */
export async function answerDiscovery(
  host: string,
  description: () => object,
  log: (line: string) => void,
): Promise<Socket> {
  const isLocalOnly = host.startsWith("127.");
  const socket = createSocket({ type: "udp4", reuseAddr: true });
  socket.on("message", (message, { address, port }) => {
    const isValid = message.toString("latin1") === SEARCH_MESSAGE && (!isLocalOnly || address.startsWith("127."));
    if (isValid) socket.send(JSON.stringify(description()), port, address);
  });
  socket.bind(DISCOVERY_PORT);
  // Without discovery, clients can still connect by address.
  await once(socket, "listening").catch((error: Error) => log(`no discovery: ${error.message}`));
  socket.on("error", (error) => log(`discovery: ${error.message}`));
  return socket;
}
