/** After this time a request to the chat server counts as unanswered. */
export const serverTimeoutMs = 15_000;
