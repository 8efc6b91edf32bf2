import assert from "node:assert/strict";
import { test } from "node:test";
import { Decrypt, Encrypt, EncryptBase64, redactSecrets } from "../../core/service/crypto.ts";
import { OVServer } from "../../core/service/records.ts";
import {
  format_size,
  formatDate,
  Get_CMD,
  isValidEmailAddress,
  myReplace,
  ovServerURL,
  versionToInt,
} from "../../core/service/text.ts";

test("formats texts, dates, sizes and versions", () => {
  const cases: [result: unknown, expected: unknown][] = [
    [Get_CMD("7001\rabc\r\n"), { CMD: "7001", DATA: "abc" }],
    [Get_CMD("7001"), { CMD: "7001", DATA: "" }],
    [myReplace("%s of %s", [1, 2, 3]), "1 of 2"],
    [myReplace("%s of %s", 3), "3 of %s"],
    [formatDate("05.03.2024.07.08.09", "yyyy/mm/dd hh:nn:ss.zzz"), "2024/03/05 07:08:09.000"],
    [formatDate(new Date("2024-12-31T23:59:01.007Z"), "dd.mm.yyyy.hh.nn.ss.zzz", true), "31.12.2024.23.59.01.007"],
    [formatDate(new Date(2024, 6, 1, 9, 5), "d.m.yy h:n"), "1.7.24 9:5"],
    [[0, 1024, 1025, 1536, 123_456_789].map(format_size), ["0 B", "1024 B", "1 KB", "1.5 KB", "117.74 MB"]],
    [["1.2.3", 2.82, "10", null].map((version) => versionToInt(version)), [1_002_000, 2_082_000, 10_000_000, 0]],
    [versionToInt("2026.11.15", true), 2_026_011_015],
    [["a.b@mail.lan.org", "x@[10.0.0.1]"].map(isValidEmailAddress), [true, true]],
    [["ann", "12", "a@b", "a@b.toolong"].map(isValidEmailAddress), [false, false, false, false]],
  ];
  for (const [result, expected] of cases) assert.deepEqual(result, expected);
});

test("omits the default port of the web service unless a link has it", () => {
  Object.assign(OVServer, { HTTPS: true, ipNode: "chat.lan", PortNode: "443" });
  assert.equal(ovServerURL(), "https://chat.lan");
  assert.equal(ovServerURL("https://chat.lan:443/files/a"), "https://chat.lan:443");
  Object.assign(OVServer, { HTTPS: false, PortNode: 8080 });
  assert.equal(ovServerURL(), "http://chat.lan:8080");
  Object.assign(OVServer, { ipNode: "fe80::1" });
  assert.equal(ovServerURL(), "http://[fe80::1]:8080");
  // Some servers don't send a port.
  Object.assign(OVServer, { ipNode: "chat.lan", PortNode: undefined });
  assert.equal(ovServerURL(), "http://chat.lan");
});

test("encrypts compatibly with earlier versions and the mobile client", () => {
  assert.equal(Decrypt("key text", "5992d7d78e24f248e2d523afea532e16"), "пароль");
  assert.equal(EncryptBase64("key text", '{"Login":"ann"}'), "xl6JGA6nxLZeoIEUqzPY/A==");
  const [one, two] = [Encrypt("key text", ""), Encrypt("key text", "")];
  assert.notEqual(one, two);
  assert.equal(Decrypt("key text", one), "");
  for (const damaged of ["", "plain", one.slice(0, -2)]) assert.throws(() => Decrypt("key text", damaged));
});

test("hides the secrets of a record in the log without changing it", () => {
  const record = { login: "ann", Pass: "secret", ServPass: "" };
  assert.equal(redactSecrets(record), '{"login":"ann","Pass":"<hidden>","ServPass":""}');
  assert.equal(redactSecrets(JSON.stringify(record)), redactSecrets(record));
  assert.equal(record.Pass, "secret");
  assert.equal(redactSecrets("no record"), "no record");
});
