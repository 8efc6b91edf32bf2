import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SecureContextOptions } from "node:tls";

export interface Authority {
  /** The certificate that a client has to trust. */
  ca: string;
  /** Issues the key and certificate of a server, for "IP:127.0.0.1" or "DNS:chat.lan". */
  issue(address: string): SecureContextOptions;
}

/** Creates a certificate authority for one test. */
export function createAuthority(): Authority {
  const folder = mkdtempSync(join(tmpdir(), "orvane-ca-"));
  const openssl = (...args: string[]) => execFileSync("openssl", args, { cwd: folder, stdio: "pipe" });
  const newKey = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];
  const read = (name: string) => readFileSync(join(folder, name), "utf8");
  openssl("req", "-x509", ...newKey, "-keyout", "ca.key", "-out", "ca.pem", "-subj", "/CN=Test authority");
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  return {
    ca: read("ca.pem"),
    issue(address) {
      writeFileSync(join(folder, "names"), `subjectAltName=${address}`);
      openssl("req", ...newKey, "-keyout", "server.key", "-out", "server.csr", "-subj", "/CN=Server");
      const authority = ["-CA", "ca.pem", "-CAkey", "ca.key", "-CAcreateserial", "-extfile", "names"];
      openssl("x509", "-req", "-in", "server.csr", ...authority, "-out", "server.pem");
      return { key: read("server.key"), cert: read("server.pem") };
    },
  };
}
