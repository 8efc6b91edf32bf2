// Loaded first into each program that the host starts beside itself: its road to the host, as Electron gives it.
import { EventEmitter } from "node:events";

const port = Object.assign(new EventEmitter(), { postMessage: (message) => void process.send?.(message) });
// Node.js keeps what comes before there is somebody to listen.
port.once("newListener", () => process.on("message", (data) => port.emit("message", { data })));
process.parentPort = port;

// It ends with the host, whatever has ended that.
process.on("disconnect", () => process.exit(0));
