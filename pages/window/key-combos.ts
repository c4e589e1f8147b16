// Parses key combinations such as "Cmd+Shift+K", and compares them with key presses.

export interface KeyCombo {
  cmd: boolean;
  ctrl: boolean;
  shift: boolean;
  alt: boolean;
  /** Empty if the combination only consists of modifiers. */
  key: string;
}

const KEY_NAMES: Record<string, string> = {
  arrowup: "up",
  arrowdown: "down",
  arrowleft: "left",
  arrowright: "right",
  escape: "esc",
  return: "enter",
  "+": "plus",
  "-": "minus",
  " ": "space",
  // Option+Space on a Mac.
  "\u00a0": "space",
};

const MODIFIERS = {
  cmd: ["cmd", "command", "meta", "super"],
  ctrl: ["ctrl", "control"],
  shift: ["shift"],
  alt: ["alt", "option"],
  /** The command key on a Mac, and Control on other systems. */
  either: ["cmdorctrl", "commandorcontrol"],
};

export const MODIFIER_KEYS = ["Meta", "Control", "Shift", "Alt"];

export function isMac(): boolean {
  return navigator.userAgent.includes("Mac");
}

export function normalizeKeyName(key: string): string {
  const name = key.toLowerCase();
  return Object.hasOwn(KEY_NAMES, name) ? KEY_NAMES[name]! : name;
}

export function isModifierName(part: string): boolean {
  return Object.values(MODIFIERS).flat().includes(part.toLowerCase());
}

export function parseKeyCombo(combo: string, mac = isMac()): KeyCombo {
  const parts = combo.split("+").map((part) => part.trim());
  const key = parts.every(isModifierName) ? "" : normalizeKeyName(parts.pop()!);
  const given = parts.map((part) => part.toLowerCase());
  const has = (names: string[]) => given.some((part) => names.includes(part));
  return {
    cmd: has(MODIFIERS.cmd) || (mac && has(MODIFIERS.either)),
    ctrl: has(MODIFIERS.ctrl) || (!mac && has(MODIFIERS.either)),
    shift: has(MODIFIERS.shift),
    alt: has(MODIFIERS.alt),
    key,
  };
}

type KeyPress = Pick<KeyboardEvent, "key" | "metaKey" | "ctrlKey" | "shiftKey" | "altKey">;

export function matchesCombo(press: KeyPress, combo: KeyCombo): boolean {
  const sameModifiers =
    press.metaKey === combo.cmd &&
    press.ctrlKey === combo.ctrl &&
    press.shiftKey === combo.shift &&
    press.altKey === combo.alt;
  if (!sameModifiers) return false;
  return combo.key ? normalizeKeyName(press.key) === combo.key : MODIFIER_KEYS.includes(press.key);
}

export function sameCombo(a: KeyCombo, b: KeyCombo): boolean {
  return a.cmd === b.cmd && a.ctrl === b.ctrl && a.shift === b.shift && a.alt === b.alt && a.key === b.key;
}

const MAC_SYMBOLS: Record<string, string> = {
  cmd: "⌘",
  command: "⌘",
  meta: "⌘",
  super: "⌘",
  ctrl: "⌃",
  control: "⌃",
  shift: "⇧",
  alt: "⌥",
  option: "⌥",
  backspace: "⌫",
};

export function formatShortcutKeys(combo: string, mac = isMac()): string {
  if (!combo) return "";
  const parts = combo.split("+").map((part) => {
    const name = part.trim().toLowerCase();
    if (name === "plus") return "+";
    if (name === "minus") return "−";
    return (mac && Object.hasOwn(MAC_SYMBOLS, name) && MAC_SYMBOLS[name]) || part.trim();
  });
  return parts.join(mac ? "" : "+");
}
