import { fork } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createReadStream, createWriteStream } from "node:fs";
import { open, rm } from "node:fs/promises";
import { Agent, type AgentOptions, get, type IncomingMessage } from "node:http";
import { connect, type TcpNetConnectOpts } from "node:net";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { fetchFile } from "../../core/service/tools/fetchFile.ts";
import { hashFile } from "../../core/service/tools/hashFile.ts";
import { sendFile } from "../../core/service/tools/sendFile.ts";
import { cpuTime, median } from "./benchmark.ts";
import { temporaryFolder } from "./emptyPage.ts";

const megabytes = 1024;
const highWaterMark = 1 << 20;
const options = { signal: new AbortController().signal, onProgress: () => {} };

/**
 * Transfers of a large file between this process and a server: with the host's functions, and as plain copies for
 * comparison.
 */
export async function prepareTransfers() {
  const folder = temporaryFolder();
  const path = join(folder.path, "large");
  const file = await open(path, "w");
  for (let i = 0; i < megabytes; i++) await file.write(Buffer.alloc(1 << 20, i));
  await file.close();
  const server = fork(new URL("./fileServer.ts", import.meta.url), [path]);
  const [{ web, socket }] = (await once(server, "message")) as [{ web: number; socket: number }];
  const copy = join(folder.path, "copy");
  const session = () => ({ server: `http://127.0.0.1:${web}`, keys: { sid: "", uin: 0, cid: 0 } });
  const large = `http://127.0.0.1:${web}/files/large`;
  // Node's types lack this option.
  const openSocket = () => connect({ port: socket, host: "127.0.0.1", highWaterMark } as TcpNetConnectOpts);
  const agent = new Agent({ highWaterMark } as AgentOptions);

  return {
    async upload() {
      await sendFile(session, await hashFile(path, options.signal, () => {}), "", options);
    },
    async plainUpload() {
      const hash = createHash("sha1");
      await pipeline(createReadStream(path, { highWaterMark }), async (blocks) => {
        for await (const block of blocks) hash.update(block);
      });
      const line = openSocket();
      const taken = once(line, "end");
      line.resume();
      await pipeline(createReadStream(path, { highWaterMark }), line);
      await taken;
    },
    async download() {
      await rm(copy, { force: true });
      await fetchFile(large, copy, options);
    },
    async plainDownload() {
      await rm(copy, { force: true });
      const hash = createHash("sha1");
      const [answer] = (await once(get(large, { agent }), "response")) as [IncomingMessage];
      answer.on("data", (block) => hash.update(block));
      await pipeline(answer, createWriteStream(copy, { highWaterMark }));
    },
    async [Symbol.asyncDispose]() {
      server.disconnect();
      await rm(copy, { force: true });
      folder[Symbol.dispose]();
    },
  };
}

/** Compares the CPU time of a transfer by the host with that of a plain copy. */
export async function compareTransfers(name: "upload" | "download", plainName: "plainUpload" | "plainDownload") {
  await using transfers = await prepareTransfers();
  const cpuTimeOf = async (go: () => Promise<void>): Promise<number> => {
    const start = cpuTime();
    await go();
    return cpuTime() - start;
  };
  const times = { host: [] as number[], plain: [] as number[] };
  // Alternating, so that changes in the machine's load affect both.
  for (let run = 0; run < 4; run++) {
    times.plain.push(await cpuTimeOf(transfers[plainName]));
    times.host.push(await cpuTimeOf(transfers[name]));
  }
  return { measured: median(times.host), baseline: median(times.plain), unit: "ms" };
}
