// Loaded first into each process that the host starts. Provides `process.parentPort` as Electron does.
import { EventEmitter } from "node:events";

const port = Object.assign(new EventEmitter(), { postMessage: (message) => void process.send?.(message) });
// Node.js queues messages until there is a listener.
port.once("newListener", () => process.on("message", (data) => port.emit("message", { data })));
process.parentPort = port;

// The process ends with the host, however that ends.
process.on("disconnect", () => process.exit(0));
