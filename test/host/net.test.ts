import assert from "node:assert/strict";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { createServer } from "node:net";
import { test } from "node:test";
import { findOrvaneServer, isPortBusy } from "../../core/service/net.ts";

test("looking for servers reports those that answer, and passes over whatever else arrives", async () => {
  const server = createSocket({ type: "udp4", reuseAddr: true }).bind(2004, "127.0.0.255");
  await once(server, "listening");
  const requests: string[] = [];
  server.on("message", (request, { port, address }) => {
    requests.push(`${request} from ${port}`);
    const answers = ["junk", "[1]", "null", '{"Port":"none"}', '{"Port":2004,"ServName":"Office"}'];
    for (const answer of answers) server.send(answer, port, address);
  });
  const found: unknown[] = [];
  const search = findOrvaneServer("127.0.0.1", (answer, sender) => found.push([answer, sender]));
  const busy = findOrvaneServer("127.0.0.1", () => assert.fail("the port of this search is taken"));
  await Promise.all([search, busy]);
  server.close();
  assert.deepEqual(requests, ["FindOrvane from 2005"]);
  assert.deepEqual(found, [[{ Port: 2004, ServName: "Office" }, "127.0.0.255"]]);
});

test("the first free port is found behind busy ones", async () => {
  const taken = createServer().listen(32019, "127.0.0.1");
  await once(taken, "listening");
  const busy: number[] = [];
  const note = (port: number): undefined => void busy.push(port);
  assert.equal(await isPortBusy(32019, note, 10, "127.0.0.1"), 32020);
  assert.equal(await isPortBusy(32019, note, 0, "127.0.0.1"), undefined);
  assert.deepEqual(busy, [32019, 32019]);
  taken.close();
});
