import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { OVPathes } from "../../core/service/records.ts";
import { loadLogs, stopLogs } from "../../core/service/session/loadLogs.ts";
import type { ClientConnect } from "../../core/service/session/ovconnect.ts";

interface Piece {
  Source: string;
  Chunk: string;
  Date: string;
  FirstChunk?: boolean;
  LastChunk: boolean;
}

test("sends logs from their end, to permitted users, until cancelled", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-logs-"));
  const before = OVPathes.History;
  OVPathes.History = folder;
  t.after(() => {
    OVPathes.History = before;
    rmSync(folder, { recursive: true });
  });
  mkdirSync(join(folder, "2026/03/29"), { recursive: true });
  writeFileSync(join(folder, "2026/03/29/node.log"), `${"x".repeat(99)}\n`.repeat(250));

  const sent: Piece[] = [];
  const errors: number[] = [];
  const connection = {
    UserInfo: { UIN: 9, sessionID: "1" },
    checkRights: (right: number) => right === CMD.RS.QWEBAllowViewNodeLogs,
    push: (_code: string, record: Piece) => void sent.push(record),
    pushError: (number: number) => void errors.push(number),
  } as unknown as ClientConnect;
  // Daylight saving time may begin between these days.
  const days = { dtFrom: new Date(2026, 2, 28, 12).getTime(), dtTo: `${new Date(2026, 2, 30, 12).getTime()}` };

  await loadLogs(connection, { CMD: CMD.Logs, Type: "node", ...days });
  assert.deepEqual(
    sent.map((piece) => [piece.Date, piece.Chunk, piece.Source.length, piece.LastChunk]),
    [
      ["30.03.2026", "0/0", 0, true],
      ["29.03.2026", "10301/25000", 10301, false],
      ["29.03.2026", "20601/25000", 10300, false],
      ["29.03.2026", "25001/25000", 4400, true],
      ["28.03.2026", "0/0", 0, true],
    ],
  );

  sent.length = 0;
  await loadLogs(connection, { CMD: CMD.Logs, Type: "channels", UID: "../../secret", ...days });
  await loadLogs(connection, { CMD: CMD.Logs, Type: "constructor", ...days });
  assert.deepEqual(errors, [138, 0]);
  const loading = loadLogs(connection, { CMD: CMD.Logs, Type: "node", ...days });
  stopLogs(connection);
  await loading;
  assert.equal(sent.length, 1, "only what was sent before the stop");
});
