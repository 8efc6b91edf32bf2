// A server for the benchmarks of file transfers: offers a file over HTTP, and accepts one over HTTP or a plain socket.
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { createServer as createHttpServer } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { pipeline } from "node:stream/promises";

const [path = ""] = process.argv.slice(2);
const highWaterMark = 1 << 20;
const { size } = await stat(path);
const read = () => createReadStream(path, { highWaterMark });

const http = createHttpServer({ highWaterMark }, async (request, response) => {
  if (request.method === "GET") {
    response.writeHead(200, { "content-length": size });
    await pipeline(read(), response);
  } else {
    request.resume().on("end", () => response.end("{}"));
  }
});
/** Reads all data, then confirms it. */
const plain = createServer({ allowHalfOpen: true, highWaterMark }, (socket) => {
  socket.resume().on("end", () => socket.end("taken"));
});
http.listen(0, "127.0.0.1", () => {
  plain.listen(0, "127.0.0.1", () => {
    const [web, socket] = [http, plain].map((server) => (server.address() as AddressInfo).port);
    process.send?.({ web, socket });
  });
});
process.once("disconnect", () => process.exit());
