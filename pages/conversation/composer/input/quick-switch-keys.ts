// An editor swallows keys. Those with which someone switches between sessions are told to the window as well.
import { isMacPlatform } from "../../../rules/platform.ts";

type Key = Pick<KeyboardEvent, "key" | "code" | "metaKey" | "ctrlKey" | "shiftKey" | "altKey">;

/** The system's own modifier, or a digit from 1 to 9 together with it alone. */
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
