let bounds = { x: 0, y: 0, width: 1920, height: 1080 };

/** The displays are known only once a page is there to tell; until then a common one is assumed. */
export function setDisplay(width: number, height: number): void {
  bounds = { x: 0, y: 0, width, height };
}

export const screen = { getDisplayMatching: () => ({ bounds }) };
