// Parses shortcuts such as "CommandOrControl+Shift+P", and knows the code of each key on all systems.

export type Modifier = "control" | "shift" | "alt" | "command";

export interface KeyCodes {
  keysym: number;
  /** Absent for characters, whose keys Windows finds by the keyboard's layout. */
  windows?: number;
  /** Absent if Macs have no such key. */
  mac?: number;
}

export interface Accelerator {
  modifiers: Modifier[];
  key: KeyCodes;
}

/** Reserves shortcuts on one system. */
export interface KeyGrabber {
  /** Returns false if the system refuses. */
  grab(id: number, accelerator: Accelerator): boolean | Promise<boolean>;
  release(id: number): void;
}

const MODIFIERS = new Map<string, Modifier | "either">([
  ["cmd", "command"],
  ["command", "command"],
  ["meta", "command"],
  ["super", "command"],
  ["ctrl", "control"],
  ["control", "control"],
  ["shift", "shift"],
  ["alt", "alt"],
  ["option", "alt"],
  ["cmdorctrl", "either"],
  ["commandorcontrol", "either"],
]);

const NAMED_KEYS: [names: string[], keysym: number, windows: number, mac: number][] = [
  [["space"], 0x20, 0x20, 49],
  [["enter", "return"], 0xff0d, 0x0d, 36],
  [["esc", "escape"], 0xff1b, 0x1b, 53],
  [["tab"], 0xff09, 0x09, 48],
  [["backspace"], 0xff08, 0x08, 51],
  [["delete"], 0xffff, 0x2e, 117],
  [["insert"], 0xff63, 0x2d, 114],
  [["home"], 0xff50, 0x24, 115],
  [["end"], 0xff57, 0x23, 119],
  [["pageup"], 0xff55, 0x21, 116],
  [["pagedown"], 0xff56, 0x22, 121],
  [["left", "arrowleft"], 0xff51, 0x25, 123],
  [["up", "arrowup"], 0xff52, 0x26, 126],
  [["right", "arrowright"], 0xff53, 0x27, 124],
  [["down", "arrowdown"], 0xff54, 0x28, 125],
];
const NAMED_CHARACTERS = new Map([
  ["plus", "+"],
  ["minus", "-"],
  ["backquote", "`"],
]);

/** The characters of the keys without and with Shift. On a Mac, a key's position in this list is its code. */
const MAC_CHARACTERS = [
  "asdfhgzxcv§bqweryt123465=97-80]ou[ip lj'k;\\,/nm.  `",
  'ASDFHGZXCV±BQWERYT!@#$^%+(&_*)}OU{IP LJ"K:|<?NM>  ~',
];
const MAC_FUNCTION_KEYS = [122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111, 105, 107, 113, 106, 64, 79, 80, 90];

/** Throws if the text isn't a key with modifiers. */
export function parseAccelerator(text: string, isMac: boolean): Accelerator {
  const parts = text.split("+").map((part) => part.trim().toLowerCase());
  const key = findKey(parts.pop()!);
  const given = parts.map((part) => MODIFIERS.get(part));
  if (!key || given.includes(undefined)) throw new Error(`"${text}" is no key combination`);
  const either = isMac ? "command" : "control";
  const modifiers = new Set(given.map((modifier) => (modifier === "either" ? either : modifier!)));
  return { modifiers: [...modifiers].sort(), key };
}

export function modifierMask({ modifiers }: Accelerator, bits: Record<Modifier, number>): number {
  return modifiers.reduce((mask, modifier) => mask | bits[modifier], 0);
}

function findKey(name: string): KeyCodes | null {
  const named = NAMED_KEYS.find(([names]) => names.includes(name));
  if (named) return { keysym: named[1], windows: named[2], mac: named[3] };
  if (/^f([1-9]|1\d|2[0-4])$/.test(name)) {
    const index = Number(name.slice(1)) - 1;
    return { keysym: 0xffbe + index, windows: 0x70 + index, mac: MAC_FUNCTION_KEYS[index] };
  }
  const character = NAMED_CHARACTERS.get(name) ?? name;
  if (!/^[!-~¡-ÿ]$/.test(character)) return null;
  const mac = MAC_CHARACTERS.map((row) => row.indexOf(character)).find((place) => place >= 0);
  const windows = /[a-z\d]/.test(character) ? character.toUpperCase().charCodeAt(0) : undefined;
  return { keysym: character.charCodeAt(0), windows, mac };
}
