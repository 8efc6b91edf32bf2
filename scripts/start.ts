// npm start [-- SWITCH...]
import { startClient, waitForExit } from "./client.ts";

process.exitCode = await waitForExit(startClient(process.argv.slice(2)));
