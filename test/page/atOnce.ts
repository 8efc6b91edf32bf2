/** Lets the hub handle commands as soon as they arrive, as tests without a browser expect. */
export const atOnce = { first: (run: () => void) => run(), next: (run: () => void) => run() };
