import { EventEmitter } from "node:events";

let area = { x: 0, y: 0, width: 1920, height: 1080 };
let scaleFactor = 1;

/** The displays are known only once a page is there to tell; until then a common one is assumed. */
export function setDisplay(width: number, height: number, x: number, y: number, scale: number): void {
  area = { x, y, width, height };
  scaleFactor = scale;
}

const display = () => ({ id: 1, label: "", bounds: area, workArea: area, size: area, workAreaSize: area, scaleFactor });

export const screen = Object.assign(new EventEmitter(), {
  getPrimaryDisplay: display,
  getAllDisplays: () => [display()],
  getDisplayMatching: display,
  getDisplayNearestPoint: display,
  getCursorScreenPoint: () => ({ x: 0, y: 0 }),
});
