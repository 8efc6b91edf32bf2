/** Names and groups of key codes. */

const letters = "abcdefghijklmnopqrstuvwxyz";
type Letter =
  | ("a" | "b" | "c" | "d" | "e" | "f" | "g" | "h" | "i" | "j" | "k" | "l" | "m")
  | ("n" | "o" | "p" | "q" | "r" | "s" | "t" | "u" | "v" | "w" | "x" | "y" | "z");
type Digit = 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9;
type FunctionKey = `f${1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10 | 11 | 12}`;
type SerialKey = Letter | `n${Digit}` | `np${Digit}` | FunctionKey;

const range = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, i) => first + i);
const serialKeys = Object.fromEntries([
  ...range(0, 25).map((i) => [letters[i], 65 + i]),
  ...range(0, 9).flatMap((i) => [
    [`n${i}`, 48 + i],
    [`np${i}`, 96 + i],
  ]),
  ...range(1, 12).map((i) => [`f${i}`, 111 + i]),
]) as Record<SerialKey, number>;

const PrintSymbols = [32, ...range(48, 57), ...range(65, 90), ...range(96, 107), ...range(109, 111)].concat(
  range(186, 192),
  range(219, 222),
);
const EditSymbols = [8, 32, 46];

export const keyCodes = {
  ...serialKeys,
  npstar: 106,
  npplus: 107,
  nphyphen: 109,
  npdot: 110,
  tab: 9,
  enter: 13,
  shift: 16,
  backspace: 8,
  ctrl: 17,
  alt: 18,
  esc: 27,
  space: 32,
  menu: 93,
  pause: 19,
  cmd: 91,
  insert: 45,
  home: 36,
  pageup: 33,
  delete: 46,
  end: 35,
  pagedown: 34,
  capslock: 20,
  numlock: 144,
  scrolllock: 145,
  equals: 61,
  hyphen: 109,
  coma: 188,
  dot: 190,
  gravis: 192,
  backslash: 220,
  sbopen: 219,
  sbclose: 221,
  slash: 191,
  semicolon: 59,
  apostrophe: 222,
  aleft: 37,
  aup: 38,
  aright: 39,
  adown: 40,

  PrintSymbols,
  EditSymbols,
  Digits: [...range(48, 57), ...range(96, 105)],
  ControlFunc: [...range(33, 40), ...range(112, 123)],
  ControlsKeys: [36, 33, 35, 34, 37, 38, 39, 40],
  PrintAndEdit: () => [...PrintSymbols, ...EditSymbols],
};

/** Returns the displayed name of a key combination, such as "Ctrl+Shift+F". Supports letters, digits and the F keys. */
export function keyName(keys: { key: number; ctrlKey?: boolean; altKey?: boolean; shiftKey?: boolean }): string {
  const { key, ctrlKey, altKey, shiftKey } = keys;
  const last = key >= keyCodes.f1 && key <= keyCodes.f12 ? `F${key - keyCodes.f1 + 1}` : String.fromCharCode(key);
  return [ctrlKey && "Ctrl", altKey && "Alt", shiftKey && "Shift", last].filter(Boolean).join("+");
}
