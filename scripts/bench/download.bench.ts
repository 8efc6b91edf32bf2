import type { Subject } from "./subject.ts";
import { compareWays } from "./transfers.ts";

export const subject: Subject = {
  name: "fetching a file of 1 GB from the server",
  against: "its hash and a plain copy over HTTP",
  atMost: 1.25,
  measure: () => compareWays("download", "plainDownload"),
};
