/**
 * Only a page could report the real displays, and there is none yet when this is needed. The desktop itself keeps
 * windows on the screen.
 */
const bounds = { x: -50_000, y: -50_000, width: 100_000, height: 100_000 };

export const screen = { getDisplayMatching: () => ({ bounds }) };
