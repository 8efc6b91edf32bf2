import { parseArgs } from "node:util";
import { startServer } from "./server.ts";

const { values } = parseArgs({
  options: { port: { type: "string", default: "2004" }, host: { type: "string" }, file: { type: "string" } },
});

const server = await startServer({
  port: Number(values.port),
  host: values.host,
  file: values.file,
  log: (line) => console.log(line),
});
console.log(`Demo server on port ${server.port}. Log in as ann, boris or olena; the password is the login.`);

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)));
}
