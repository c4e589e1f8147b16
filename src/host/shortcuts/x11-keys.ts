// Reserves shortcuts on X11.
import type { Native } from "../system/native.ts";
import { connectX11, X_EVENT_SIZE } from "../system/x11.ts";
import { type KeyGrabber, modifierMask } from "./accelerator.ts";

const BITS = { shift: 1, control: 4, alt: 8, command: 64 };
const ANY_MODIFIER = BITS.shift | BITS.control | BITS.alt | BITS.command;
/** Caps Lock and Num Lock count as modifiers too, so each shortcut is reserved with and without them. */
const LOCK_STATES = [0, 2, 16, 18];
const KEY_PRESS = 2;
const KEY_RELEASE = 3;
const STATE_AT = 80;
const KEYCODE_AT = 84;
const ASYNCHRONOUS = 1;
const POLLIN = 1;
/** The longest time that the thread waits. The process can only end after that. */
const WAIT_MS = 400;

interface Key {
  code: number;
  mask: number;
  isDown: boolean;
}

export function createX11Keys(native: Native, onPress: (id: number) => void): KeyGrabber {
  // With its own connection, since other requests would read its events.
  const { x, display, root, attempt } = connectX11(native);
  const poll = native.waiting("libc.so.6", "poll", "int (void *, ulong, int)");
  const held = new Map<number, Key>();
  let isListening = false;
  const event = Buffer.alloc(X_EVENT_SIZE);
  // Without this, a key that is held down is reported as released and pressed again and again.
  x.XkbSetDetectableAutoRepeat(display, 1, null);

  /** Waits until there are events. A timer would have to be so fast that it keeps the core busy. */
  async function listen(): Promise<void> {
    isListening = true;
    const connection = Int32Array.of(x.XConnectionNumber(display), POLLIN);
    while (held.size > 0) {
      look();
      await poll(connection, 1, WAIT_MS);
    }
    isListening = false;
  }

  function look(): void {
    while (x.XPending(display) > 0) {
      x.XNextEvent(display, event);
      const type = event.readInt32LE();
      const code = event.readUInt32LE(KEYCODE_AT);
      const mask = event.readUInt32LE(STATE_AT) & ANY_MODIFIER;
      for (const [id, key] of held) {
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
      // The code 0 would reserve all keys. The server would also let a program reserve the same shortcut twice.
      if (code === 0 || [...held.values()].some((key) => key.code === code && key.mask === mask)) return false;
      const key = { code, mask, isDown: false };
      const isHeld = attempt(() => {
        for (const locks of LOCK_STATES) x.XGrabKey(display, code, mask | locks, root, 0, ASYNCHRONOUS, ASYNCHRONOUS);
      });
      if (isHeld) held.set(id, key);
      else ungrab(key);
      if (!isListening) void listen();
      return isHeld;
    },
    release(id) {
      const key = held.get(id);
      held.delete(id);
      if (key) ungrab(key);
    },
  };
}
