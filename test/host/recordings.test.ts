import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { withDuration } from "../../core/service/tools/fixWebmDuration.ts";
import { MediaWriter } from "../../core/service/tools/mediaWriter.ts";

const bytes = (hex: string): Buffer => Buffer.from(hex.replaceAll(" ", ""), "hex");
/** Returns an EBML element with a size field of one byte. */
const element = (id: string, data: Buffer): Buffer =>
  Buffer.concat([bytes(id), Buffer.from([0x80 | data.length]), data]);
const head = element("1a45dfa3", bytes("4286 81 01"));
const rest = element("1f43b675", bytes("e7 81 00"));
const half = element("2ad7b1", bytes("07a120")); // 500,000 nanoseconds

test("writes the duration into each form of a recording's header", () => {
  const segment = (size: string, info: Buffer): Buffer =>
    Buffer.concat([head, bytes("18538067"), bytes(size), element("1549a966", info), rest]);
  const duration = (value: Buffer): Buffer => element("4489", value);
  const double = (value: number): Buffer => {
    const buffer = Buffer.alloc(8);
    buffer.writeDoubleBE(value);
    return buffer;
  };
  const float = Buffer.alloc(4);
  float.writeFloatBE(1500);
  const unknown = "01ffffffffffffff";
  const cases: [what: string, file: Buffer, fixed: Buffer | string][] = [
    ["8 bytes", segment(unknown, duration(double(0))), segment(unknown, duration(double(1500)))],
    ["4 bytes", segment(unknown, duration(Buffer.alloc(4))), segment(unknown, duration(float))],
    ["missing", segment(unknown, half), segment(unknown, Buffer.concat([half, duration(double(3000))]))],
    ["a known size", segment("4014", half), segment("401f", Buffer.concat([half, duration(double(3000))]))],
    ["no segment", head, "Segment not found"],
    ["no info", Buffer.concat([head, bytes("18538067"), bytes(unknown), rest]), "Info section not found"],
  ];
  for (const [what, file, fixed] of cases) assert.deepEqual(withDuration(file, 1500), fixed, what);
  // With the duration, this Info element no longer fits its size field.
  const info = Buffer.alloc(120);
  info.set(element("ec", Buffer.alloc(118)));
  const grown = withDuration(segment(unknown, info), 1500);
  assert.ok(Buffer.isBuffer(grown) && grown.length === segment(unknown, info).length + 12);
  assert.ok(grown.includes(Buffer.concat([bytes("1549a966 4083"), info])));
});

test("writes the chunks of each recording in order", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-recordings-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const writer = new MediaWriter();
  const names = ["../voice.mp3", "call.mp3"];
  // A call that has ended at once.
  void writer.write(Buffer.alloc(0), "short.webm", "video", `${folder}/new`);
  for (let piece = 0; piece < 50; piece++) {
    for (const name of names) void writer.write(Buffer.from(`${piece} `), name, "audio/mpeg", `${folder}/new`);
  }
  const finished = writer.finish();
  await writer.write(Buffer.from("too late"), "call.mp3", "audio/mpeg", `${folder}/new`);
  await finished;
  const expected = Array.from({ length: 50 }, (_, piece) => `${piece} `).join("");
  for (const name of ["voice.mp3", "call.mp3"]) {
    assert.equal(readFileSync(join(folder, "new", name), "utf8"), expected);
  }
  assert.deepEqual(readdirSync(join(folder, "new")), ["call.mp3", "voice.mp3"]);

  // In a video, only the header is rewritten, to add the duration.
  const scenes = Buffer.alloc(200_000, "scene");
  const film = Buffer.concat([head, bytes("18538067 01ffffffffffffff"), element("1549a966", half), scenes]);
  await writer.write(film, "film.webm", "video", folder);
  await writer.finish();
  const fixed = readFileSync(join(folder, "film.webm"));
  assert.equal(fixed.length, film.length + 11);
  assert.ok(fixed.subarray(-scenes.length).equals(scenes));
});
