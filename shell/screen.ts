/** Only a page could tell of the displays, and there is none yet. The desktop itself keeps the window on them. */
const bounds = { x: -50_000, y: -50_000, width: 100_000, height: 100_000 };

export const screen = { getDisplayMatching: () => ({ bounds }) };
