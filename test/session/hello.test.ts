import assert from "node:assert/strict";
import type { NetworkInterfaceInfo } from "node:os";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { macAddress } from "../../core/service/machine.ts";
import { receiveHandshake, tryUpdateClient } from "../../core/service/session/handshake.ts";
import { makeLoginContext } from "../../core/service/session/loginContext.ts";
import { ClientConnect } from "../../core/service/session/ovconnect.ts";

test("prefers a real MAC address to that of the loopback", () => {
  const network = (mac: string, internal = false) => [{ mac, internal } as NetworkInterfaceInfo];
  const lo = network("00:00:00:00:00:00", true);
  const cases: [interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>, mac: string][] = [
    [{ lo, wlan0: network("0a:00:00:00:00:01"), eth0: network("00:1a:2b:3c:4d:5e") }, "00-1A-2B-3C-4D-5E"],
    [{ lo, tun0: network("00:00:00:00:00:00"), enp3s0: network("00:1a:2b:3c:4d:5e") }, "00-1A-2B-3C-4D-5E"],
    [{ lo }, "00-00-00-00-00-00"],
    [{}, ""],
  ];
  for (const [interfaces, mac] of cases) assert.equal(macAddress(interfaces, "linux"), mac);
});

test("starts an offered update only if it can be installed", () => {
  const connection = new ClientConnect(makeLoginContext(CMD.Login, {}));
  const started: unknown[] = [];
  tryUpdateClient((server) => started.push(server));
  const errors: number[] = [];
  connection.pushError = (number) => void errors.push(number);
  const greet = (version: string): void => {
    const packets = { Win32NextUpdatePacketVer: version, MacUpdatePacketVer: version, LinuxUpdatePacketVer: version };
    receiveHandshake(connection, { ID: "A1", PortNode: 8080, HTTPS: true, ...packets });
  };
  greet("2026.11.15");
  process.argv.push(CMD.notUpdated);
  greet("2026.11.16");
  process.argv.pop();
  Object.assign(process, { resourcesPath: import.meta.filename });
  greet("2026.11.16");
  assert.deepEqual(errors, [147, 147]);
  // Run from its sources, the client can't update either, but says nothing.
  Object.assign(process, { defaultApp: true });
  greet("2026.11.16");
  assert.deepEqual([started, errors.length], [[], 2]);
  const { execPath } = process;
  Object.assign(process, { execPath: "/usr/lib/electron/electron" });
  greet("2026.11.16");
  assert.deepEqual([started, errors.length], [[], 3], "a distribution's package");
  Object.assign(process, { resourcesPath: undefined, defaultApp: undefined, execPath });
  greet("2026.11.16");
  assert.deepEqual(started, [{ ID: "A1", PortNode: 8080, HTTPS: true }]);
});
