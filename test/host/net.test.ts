import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { test } from "node:test";
import { findOrvaneServer, hasLocalAddressChanged, listenFrom } from "../../core/service/net.ts";

test("reports the servers that answer a search, and ignores the rest", async () => {
  const server = createSocket({ type: "udp4", reuseAddr: true }).bind(2004, "127.0.0.255");
  await once(server, "listening");
  const requests: string[] = [];
  server.on("message", (request, { port, address }) => {
    requests.push(`${request} from ${port}`);
    const answers = ["junk", "[1]", "null", '{"Port":"none"}', '{"Port":2004,"ServName":"Office"}'];
    for (const answer of answers) server.send(answer, port, address);
  });
  // Two users of this computer search at the same time.
  const found: unknown[] = [];
  const search = () => findOrvaneServer("127.0.0.1", (answer, sender) => found.push([answer, sender]));
  await Promise.all([search(), search()]);
  server.close();
  assert.deepEqual(requests, Array(2).fill("FindOrvane from 2005"));
  assert.deepEqual(found, Array(2).fill([{ Port: 2004, ServName: "Office" }, "127.0.0.255"]));
});

test("listens on the first free port after those in use", async () => {
  const [first, second, third] = [createServer(), createServer(), createServer()];
  assert.ok(await listenFrom(first, 32019, 0, "127.0.0.1"));
  assert.ok(!(await listenFrom(second, 32019, 0, "127.0.0.1")));
  assert.ok(await listenFrom(third, 32019, 10, "127.0.0.1"));
  assert.equal((third.address() as AddressInfo).port, 32020);
  for (const server of [first, third]) server.close();
});

test("detects that the local address of a connection has changed", async () => {
  const address = (change: "add" | "del", ...own: string[]) =>
    execFileSync("ip", ["addr", change, ...own, "dev", "lo"]);
  address("add", "10.9.0.1/32");
  const server = createServer((socket) => socket.resume()).listen(0, "127.0.0.1");
  await once(server, "listening");
  const line = connect({ port: (server.address() as AddressInfo).port, host: "127.0.0.1", localAddress: "10.9.0.1" });
  await once(line, "connect");
  assert.equal(await hasLocalAddressChanged(line), false);
  address("del", "10.9.0.1/32");
  assert.equal(await hasLocalAddressChanged(line), true);
  line.destroy();
  server.close();
});
