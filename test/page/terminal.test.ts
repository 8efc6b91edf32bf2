import assert from "node:assert/strict";
import { test } from "node:test";
import { TerminalEngine } from "../../core/client/modules/ovtools/ovTerminal/engine.ts";

test("finds the command of a typed line, and stores each line once", () => {
  const ran: [name: string, args: string[]][] = [];
  const command = (name: string) => ({ run: (...args: string[]) => void ran.push([name, args]) });
  const engine = new TerminalEngine({
    commands: { ping: command("ping"), "traffic cmd": command("traffic cmd") },
    multiWordPrefixes: ["traffic"],
    onUnknownCommand: (name, args) => void ran.push([`unknown ${name}`, args]),
    historyLimit: 3,
  });
  for (const line of ["  PING a  b ", "traffic cmd", "traffic", "constructor", " ", "traffic cmd"])
    engine.runCommand(line);
  assert.deepEqual(ran, [
    ["ping", ["a", "", "b"]],
    ["traffic cmd", []],
    ["unknown traffic", []],
    ["unknown constructor", []],
    ["traffic cmd", []],
  ]);
  assert.deepEqual(engine.history, ["traffic cmd", "constructor", "traffic"]);
  const recalled = [true, true, true, true, false, false, false, false].map((older) => engine.recall(older));
  assert.deepEqual(recalled, [
    "traffic cmd",
    "constructor",
    "traffic",
    "traffic",
    "constructor",
    "traffic cmd",
    "",
    undefined,
  ]);
});
