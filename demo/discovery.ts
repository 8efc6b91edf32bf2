import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";

/** Clients ask the local network for servers on this port, whatever port the servers use for talking. */
const DISCOVERY_PORT = 2004;
const QUESTION = "FindOrvane";

/** Answers the clients that look for servers on the local network, with what a server list needs to know. */
export async function answerDiscovery(host: string, description: () => object): Promise<Socket> {
  const socket = createSocket({ type: "udp4", reuseAddr: true });
  socket.on("message", (message, { address, port }) => {
    if (message.toString("latin1") === QUESTION) socket.send(JSON.stringify(description()), port, address);
  });
  socket.bind(DISCOVERY_PORT, host);
  await once(socket, "listening");
  return socket;
}
