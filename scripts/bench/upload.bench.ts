import type { Subject } from "./subject.ts";
import { compareWays } from "./transfers.ts";

export const subject: Subject = {
  name: "sending a file of 1 GB to the server",
  against: "its hash and a plain copy over a socket",
  atMost: 1.25,
  measure: () => compareWays("upload", "plainUpload"),
};
