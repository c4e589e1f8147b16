// The window doesn't get the keys that are pressed in an editor. So the keys for switching between sessions are sent to
// it as events.
import { isMacPlatform } from "../../../rules/platform.ts";

type Key = Pick<KeyboardEvent, "key" | "code" | "metaKey" | "ctrlKey" | "shiftKey" | "altKey">;

/** Whether the key is Ctrl (Cmd on macOS), or a digit from 1 to 9 pressed together with it and no other modifier. */
function isQuickSwitchKey(event: Key, isMac = isMacPlatform()): boolean {
  const { key, code, metaKey, ctrlKey, shiftKey, altKey } = event;
  const [keys, codes] = isMac
    ? [
        ["Meta", "OS"],
        ["MetaLeft", "MetaRight"],
      ]
    : [["Control"], ["ControlLeft", "ControlRight"]];
  if (keys!.includes(key) || codes!.includes(code)) return true;
  const isModified = isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey;
  return /^[1-9]$/.test(key) && isModified && !shiftKey && !altKey;
}

export function announceQuickSwitchKey(event: KeyboardEvent): void {
  if (!isQuickSwitchKey(event)) return;
  window.dispatchEvent(new CustomEvent(`velmora:session-quick-switch-${event.type}`, { detail: { event } }));
}
