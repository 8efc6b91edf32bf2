import { createServer } from "node:net";
import { lines } from "./linePayloads.ts";

/** A chat server in a separate process. It answers the client's probe, then only sends. */
const stream = lines();
const server = createServer((socket) => {
  socket.on("error", () => {});
  socket.once("data", (chunk) => {
    if (chunk.toString().startsWith("ovtest")) socket.end('ovtest{"ProtocolVer":"2.82","ServerVer":"2026.6.1"}');
    else socket.write(stream);
  });
});
server.listen(0, "127.0.0.1", () => process.send?.(server.address()));
process.on("disconnect", () => process.exit());
