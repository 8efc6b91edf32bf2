// npm start [-- SWITCH ...]
import { endOf, startClient } from "./client.ts";

process.exitCode = await endOf(startClient(process.argv.slice(2)));
