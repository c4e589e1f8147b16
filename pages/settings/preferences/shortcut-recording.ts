// Converts key presses to the text of a key combination.
import { MODIFIER_KEYS } from "../../window/key-combos.ts";

type KeyPress = Pick<KeyboardEvent, "type" | "key" | "metaKey" | "ctrlKey" | "shiftKey" | "altKey">;

export interface Recording {
  text: string;
  /** Whether the combination is complete. */
  isDone: boolean;
}

const KEY_NAMES: Record<string, string> = {
  " ": "Space",
  // Option+Space on a Mac.
  "\u00a0": "Space",
  "+": "Plus",
  ArrowUp: "Up",
  ArrowDown: "Down",
  ArrowLeft: "Left",
  ArrowRight: "Right",
};

const FUNCTION_KEY = /^F(?:[1-9]|1\d|2[0-4])$/i;

/**
 * Modifiers alone are also a combination, once they are all released. Of the other keys, only F1 to F24 can be used
 * alone.
 */
export function recordKey(text: string, press: KeyPress, mac: boolean): Recording {
  const { type, key, metaKey, ctrlKey, shiftKey, altKey } = press;
  const held = [mac && metaKey && "Cmd", ctrlKey && "Ctrl", shiftKey && "Shift", altKey && "Alt"].filter(Boolean);
  if (type === "keyup") return { text, isDone: text !== "" && held.length === 0 };
  if (MODIFIER_KEYS.includes(key)) return { text: held.join("+"), isDone: false };
  if (held.length === 0 && !FUNCTION_KEY.test(key)) return { text: "", isDone: false };
  const name = KEY_NAMES[key] ?? (key.length === 1 ? key.toUpperCase() : key);
  return { text: [...held, name].join("+"), isDone: true };
}
