import { usageCounters } from "../../cmd/usageCounters.ts";

/** Information about the client. The names are part of the server's protocol. */
const clientFacts = {
  cl_hid: "",
  cl_os: "",
  cl_v: "6.0",
  cl_lng: "ru",
  cl_plg: "",
  cl_skin: "Classic",
  cl_adm: false,
  cl_ad: false,
  cl_portable: false,
  cl_instpath: 2,
  cl_t: "-",
  cl_r: "",
};

/** The record in its stored and sent form. Members added by the server are kept. */
export interface StatisticsRecord {
  [member: string]: unknown;
  /** Local time of the last report, as "yyyy-mm-dd hh:nn:ss". */
  last_update: string | null;
}

export function newStatistics(): StatisticsRecord {
  return { ...Object.fromEntries(usageCounters.map((name) => [name, 0])), ...clientFacts, last_update: null };
}
