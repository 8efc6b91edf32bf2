/*
 * Starts the demo server from command line options and keeps it running until a signal ends it.
 * The options are read first, so a bad option or an unreadable PEM file ends the process before
 * anything listens. Known startup errors become one readable line with exit code 1, and others are
 * rethrown. Console commands are read only when a person types at a terminal, not from piped
 * input.
 */
import { readFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { readCommands } from "./console.ts";
import { startOrganisation } from "./organisation/start.ts";

const values = readArguments();
if (values.help) {
  console.log(`Starts a chat server with an organisation to try the client with.

  --port N     the port to listen on (2004)
  --host A     the address to listen on (127.0.0.1: this machine alone)
  --file F     keep everything in this file over a restart
  --crowd N    so many more people in a new directory
  --tls F      secure everything with the key and the certificate in this PEM file`);
  process.exit(0);
}

const server = await startOrganisation({
  port: Number(values.port),
  host: values.host,
  file: values.file,
  crowd: Number(values.crowd),
  ...(values.pem && { tls: { key: values.pem, cert: values.pem } }),
  // Without `--tls`, `pem` is undefined and the spread above adds no `tls` key at all.
  log: (line) => console.log(line),
}).catch((error: NodeJS.ErrnoException) => {
  if (error.code === "EADDRINUSE") {
    fail(`Port ${values.port} is taken. Is a server running already? Choose another one with --port.`);
  }
  if (error.code === "ERR_SOCKET_BAD_PORT") fail(`${values.port} is no port: that is a number up to 65535.`);
  throw error;
});
console.log(`The demo server listens on ${values.host}:${server.port}.`);
console.log("Log in as ann, boris or olena; the password is the login.");
if (process.stdin.isTTY) {
  console.log('Type "help" to see what the server can be told to do.');
  readCommands(server);
}

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  // With `once`, a second signal of the same kind meets no handler and ends the process at once,
  // even if closing hangs.
  process.once(signal, () => void server.close().then(() => process.exit(0)));
}

function readArguments() {
  try {
    const { values } = parseArgs({
      options: {
        port: { type: "string", default: "2004" },
        host: { type: "string", default: "127.0.0.1" },
        file: { type: "string" },
        crowd: { type: "string", default: "0" },
        tls: { type: "string" },
        help: { type: "boolean", short: "h" },
      },
    });
    return { ...values, pem: values.tls && readFileSync(values.tls) };
  } catch (failure) {
    return fail(`${(failure as Error).message}. --help lists the options.`);
  }
}

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}
