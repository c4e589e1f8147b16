// Key combinations held at the X server.
import { X_EVENT_SIZE, type X11 } from "../system/x11.ts";
import { type KeyGrabber, modifierMask } from "./accelerator.ts";
import { createHeldKeys } from "./held-keys.ts";

const BITS = { shift: 1, control: 4, alt: 8, command: 64 };
const ANY_MODIFIER = BITS.shift | BITS.control | BITS.alt | BITS.command;
/** To the server, Caps Lock and Num Lock are modifiers too. */
const LOCK_STATES = [0, 2, 16, 18];
const KEY_PRESS = 2;
const KEY_RELEASE = 3;
const STATE_AT = 80;
const KEYCODE_AT = 84;
const ASYNCHRONOUS = 1;

interface Key {
  code: number;
  mask: number;
  isDown: boolean;
}

export function createX11Keys({ x, display, root, attempt }: X11, onPress: (id: number) => void): KeyGrabber {
  const held = createHeldKeys<Key>(look);
  const event = Buffer.alloc(X_EVENT_SIZE);
  // Else a key that stays down is told as released and pressed again and again.
  x.XkbSetDetectableAutoRepeat(display, 1, null);

  function look(): void {
    while (x.XPending(display) > 0) {
      x.XNextEvent(display, event);
      const type = event.readInt32LE();
      const code = event.readUInt32LE(KEYCODE_AT);
      const mask = event.readUInt32LE(STATE_AT) & ANY_MODIFIER;
      for (const [id, key] of held.entries()) {
        if (key.code !== code) continue;
        if (type === KEY_RELEASE) key.isDown = false;
        if (type !== KEY_PRESS || key.mask !== mask || key.isDown) continue;
        key.isDown = true;
        onPress(id);
      }
    }
  }

  function ungrab({ code, mask }: Key): void {
    attempt(() => {
      for (const locks of LOCK_STATES) x.XUngrabKey(display, code, mask | locks, root);
    });
  }

  return {
    grab(id, accelerator) {
      const code = x.XKeysymToKeycode(display, accelerator.key.keysym);
      const mask = modifierMask(accelerator, BITS);
      // The code 0 would hold every key; and the server lets one program hold the same combination twice.
      if (code === 0 || held.entries().some(([, key]) => key.code === code && key.mask === mask)) return false;
      const key = { code, mask, isDown: false };
      const isHeld = attempt(() => {
        for (const locks of LOCK_STATES) x.XGrabKey(display, code, mask | locks, root, 0, ASYNCHRONOUS, ASYNCHRONOUS);
      });
      if (isHeld) held.add(id, key);
      else ungrab(key);
      return isHeld;
    },
    release(id) {
      const key = held.take(id);
      if (key) ungrab(key);
    },
  };
}
