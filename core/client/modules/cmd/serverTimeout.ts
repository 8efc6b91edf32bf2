/** A working server has answered any request by then. In milliseconds. */
export const serverTimeoutMs = 15_000;
