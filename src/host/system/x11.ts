// A connection to the X server. It ends with the process, and the server then releases everything that was reserved.
import type { Native } from "./native.ts";

const XLIB = {
  XOpenDisplay: "void *(str)",
  XDefaultRootWindow: "ulong (void *)",
  XSetErrorHandler: "void *(void *)",
  XSync: "int (void *, int)",
  XConnectionNumber: "int (void *)",
  XPending: "int (void *)",
  XNextEvent: "int (void *, void *)",
  XSendEvent: "int (void *, ulong, int, long, void *)",
  XFree: "int (void *)",
  XInternAtom: "ulong (void *, str, int)",
  XKeysymToKeycode: "uint8 (void *, ulong)",
  XkbSetDetectableAutoRepeat: "int (void *, int, void *)",
  XGrabKey: "int (void *, int, uint, ulong, int, int, int)",
  XUngrabKey: "int (void *, int, uint, ulong)",
  XQueryPointer: "int (void *, ulong, void *, void *, void *, void *, void *, void *, void *)",
  XGetWindowProperty: "int (void *, ulong, ulong, long, long, int, ulong, void *, void *, void *, void *, void *)",
  XChangeProperty: "int (void *, ulong, ulong, ulong, int, int, void *, int)",
  XGetWindowAttributes: "int (void *, ulong, void *)",
  XChangeWindowAttributes: "int (void *, ulong, ulong, void *)",
  XWithdrawWindow: "int (void *, ulong, int)",
  XMapRaised: "int (void *, ulong)",
  XMoveWindow: "int (void *, ulong, int, int)",
};

/** The size of the largest event in bytes. */
export const X_EVENT_SIZE = 192;
const MAX_PROPERTY_WORDS = 4096;

/** Shared, because the library has only one error handler for all connections. */
let hasFailed = false;

export type X11 = ReturnType<typeof connectX11>;

export function connectX11(native: Native, displayName: string | null = null) {
  const x = native.functions("libX11.so.6", XLIB);
  // Without a handler, the library would end the process at the first error.
  x.XSetErrorHandler(
    native.callback("int (void *, void *)", () => {
      hasFailed = true;
      return 0;
    }),
  );
  const display = x.XOpenDisplay(displayName);
  if (!display) throw new Error("the X server does not answer");
  const atom = (name: string) => x.XInternAtom(display, name, 0);

  return {
    x,
    display,
    root: x.XDefaultRootWindow(display),
    atom,
    /** Waits until the server has carried out the requests. Returns false if it has refused one. */
    attempt(requests: () => void): boolean {
      hasFailed = false;
      requests();
      x.XSync(display, 0);
      return !hasFailed;
    },
    /** Empty if the window has no such property. Each number in a list takes eight bytes. */
    readProperty(window: number, name: string): Buffer {
      const [type, format, count, rest, data] = Array.from({ length: 5 }, () => Buffer.alloc(8));
      x.XGetWindowProperty(display, window, atom(name), 0, MAX_PROPERTY_WORDS, 0, 0, type, format, count, rest, data);
      const pointer = data!.readBigUInt64LE();
      if (!pointer) return Buffer.alloc(0);
      const length = count!.readUInt32LE() * (format!.readInt32LE() === 32 ? 8 : 1);
      const value = length > 0 ? native.read(pointer, length) : Buffer.alloc(0);
      x.XFree(pointer);
      return value;
    },
  };
}
