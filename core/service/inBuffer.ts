import { info, logLevel } from "./quorlConsole.ts";

/** One server command on its way to the page: its code as the only key. */
export type PushedRecord = Record<string, unknown>;

let sink: ((record: PushedRecord) => void) | undefined;
let errorBuffer: PushedRecord = {};

/** Gives the host its road to the page. Until then every connection keeps its records. */
export function directSendWindowClient(newSink: (record: PushedRecord) => void): void {
  sink = newSink;
}

/** What a connection still held for the page when its server ended it; handed out once. */
export function getFromErrorBuffer(): PushedRecord {
  const saved = errorBuffer;
  errorBuffer = {};
  return saved;
}

/** The queue of one connection to the page. */
export class TInBufData {
  private records: PushedRecord[] = [];
  private readonly sessionID: string;

  constructor(sessionID: string) {
    this.sessionID = sessionID;
  }

  AddDataToInBuf(record: PushedRecord): void {
    if (sink) {
      sink(record);
    } else {
      this.records.push(record);
      info(`Added data to InBuffer, total length:${this.records.length}`, logLevel.L_Full);
    }
  }

  ClearInBufData(): void {
    if (!this.records.length) return;
    this.records = [];
    info(`Clearing InBuffer for SessionID: ${this.sessionID}`, logLevel.L_Full);
  }

  /** Keeps the waiting records for the page's next request, which finds no connection any more. */
  save(): void {
    if (this.records.length) errorBuffer = Object.assign({}, ...this.records);
  }
}
