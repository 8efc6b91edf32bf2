import assert from "node:assert/strict";
import { beforeEach, mock, test } from "node:test";
import type { HostToPage } from "../../core/client/modules/cmd/bridge.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { OvConnect } from "../../core/client/modules/controllers/ovConnect.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { session } from "../../core/client/source/service/session.ts";

let sent: string[] = [];
let commands: unknown[][] = [];
let hear: (text: HostToPage["scPostParser"]) => void;
let connect: OvConnect;

beforeEach(() => {
  sent = [];
  commands = [];
  session.change("out");
  const host = {
    send: (_channel: string, text: unknown) => void sent.push(text as string),
    on: (_channel: string, listener: unknown) => {
      hear = listener as typeof hear;
    },
  };
  const root = {
    ProcessCMD: (command: unknown[]) => void commands.push(command),
    SendCMDToServer: ([code, Data]: unknown[]) => connect.SendDataToServer({ CMD: code as string, Data }),
  };
  connect = new OvConnect(root as ConstructorParameters<typeof OvConnect>[0], host);
});

test("sends a command as its code and its data", () => {
  connect.SendDataToServer({ CMD: CMD.Login, Data: { Nick: "ann" } });
  connect.SendDataToServer({ CMD: CMD.Ping, Data: 0 });
  connect.SendDataToServer({ CMD: CMD.Ping, Data: "" });
  assert.deepEqual(sent, ['login\r{"Nick":"ann"}', "ping\r0"]);
});

test("passes a response to the last handler of its code, with all later CRs", () => {
  const answers: string[] = [];
  connect.SetCallBackFunctionByCMD(CMD.Login, () => assert.fail("replaced"));
  connect.SetCallBackFunctionByCMD(CMD.Login, (data) => answers.push(data), true);
  hear("login\r12\rpwd\r");
  hear("login\ragain");
  assert.deepEqual(answers, ["12\rpwd\r"]);
});

test("pings during a session, and passes on the host's responses", (t) => {
  t.mock.timers.enable({ apis: ["setInterval"] });
  const stopped = mock.fn();
  assert.equal(connect.StartPingTimer(10, { onStop: stopped }), null);
  session.change("open", "12");
  connect.StartPingTimer(10, { onStop: stopped });
  t.mock.timers.tick(20);
  assert.deepEqual(sent, ["ping\r12", "ping\r12"]);

  for (const answer of ["", "ping\r{}", "ping\rno JSON"]) hear(answer);
  hear('{"800A":1,"9999":{},"8001":2}');
  assert.deepEqual(commands, [
    ["8001", 2],
    ["9999", {}],
    ["800A", 1],
  ]);

  session.change("out");
  t.mock.timers.tick(30);
  assert.equal(stopped.mock.callCount(), 1);
  assert.equal(sent.length, 2);
});

test("reports the reason of a stop once", () => {
  const heard: unknown[] = [];
  const handlers = { onError: (reason: unknown) => heard.push(reason), onStop: () => heard.push("stop") };
  session.change("open", "12");
  connect.StartPingTimer(1000, handlers);
  connect.StopPingTimer("lost");
  connect.StopPingTimer("lost again");
  connect.StartPingTimer(1000, handlers);
  hear("SrvError\rgone");
  assert.deepEqual(heard, ["lost", "stop", "gone"]);
});
