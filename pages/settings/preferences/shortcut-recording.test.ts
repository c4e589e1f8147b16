import { expect, test } from "vitest";
import { recordKey } from "./shortcut-recording.ts";

/** Each press consists of the letters of the pressed modifiers, followed by the key. "^" releases the key. */
function record(presses: string[], mac = false): string | null {
  let text = "";
  for (const press of presses) {
    const [, up, held = "", key = ""] = /^(\^?)([mcsa]*):(.+)$/.exec(press)!;
    const flags = {
      metaKey: held.includes("m"),
      ctrlKey: held.includes("c"),
      shiftKey: held.includes("s"),
      altKey: held.includes("a"),
    };
    const next = recordKey(text, { type: up ? "keyup" : "keydown", key, ...flags }, mac);
    if (next.isDone) return next.text;
    text = next.text;
  }
  return null;
}

test.each<[string[], string | null]>([
  [[":k", "^:k", ":F25"], null],
  [[":F5"], "F5"],
  [["c:Control", "cs:Shift", "^c:Shift", "^:Control"], "Ctrl+Shift"],
  [["s:Shift", "s:+"], "Shift+Plus"],
  [["ca: "], "Ctrl+Alt+Space"],
  [["m:Meta", "m:k", "^:Meta"], null],
])("%j is recorded as %s", (presses, combo) => expect(record(presses)).toBe(combo));

test.each([
  [["m:Meta", "ms:k"], "Cmd+Shift+K"],
  // Macs type a no-break space with Option.
  [["a:Alt", "a:\u00a0"], "Alt+Space"],
])("%j is recorded as %s on a Mac", (presses, combo) => expect(record(presses, true)).toBe(combo));
