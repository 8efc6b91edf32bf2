import { createServer } from "node:net";
import { parentPort, workerData } from "node:worker_threads";

/** A chat server in a thread of its own that answers the probe and then only talks: it sends the given bytes. */
const server = createServer((socket) => {
  socket.on("error", () => {});
  socket.once("data", (chunk) => {
    if (chunk.toString().startsWith("ovtest")) socket.end('ovtest{"ProtocolVer":"2.82","ServerVer":"2026.6.1"}');
    else socket.write(workerData);
  });
});
server.listen(0, "127.0.0.1", () => parentPort?.postMessage(server.address()));
