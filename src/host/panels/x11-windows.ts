// The functions of X11 for the browser's windows.
import type { Native } from "../system/native.ts";
import { X_EVENT_SIZE, type X11 } from "../system/x11.ts";
import { type SystemWindows, waitFor } from "./system-windows.ts";

const CLIENT_MESSAGE = 33;
const TO_WINDOW_MANAGER = (1 << 19) | (1 << 20);
/** Stands for a request by a person, which window managers don't refuse. */
const FROM_PAGER = 2n;
const OVERRIDE_REDIRECT = { mask: 1 << 9, at: 88 };
const ATTRIBUTES_SIZE = 136;
const NO_DECORATIONS = [2, 0, 0, 0, 0];
const PANEL_STATES = ["_NET_WM_STATE_ABOVE", "_NET_WM_STATE_SKIP_TASKBAR", "_NET_WM_STATE_SKIP_PAGER"];
const HIDDEN = "_NET_WM_STATE_HIDDEN";
const SHAPE = { seen: 0, clicked: 2 };
const WITHDRAW_LIMIT_MS = 2000;

export function createX11Windows(native: Native, x11: X11): SystemWindows {
  const { x, display, root, atom, attempt, readProperty } = x11;
  const { XShapeCombineRectangles } = native.functions("libXext.so.6", {
    XShapeCombineRectangles: "void (void *, ulong, int, int, int, void *, int, int, int)",
  });

  function listOf(name: string, window: number = root): number[] {
    const list = readProperty(window, name);
    return Array.from({ length: list.length / 8 }, (_, index) => list.readUInt32LE(index * 8));
  }
  function setProperty(window: number, name: string, type: string, values: number[]): void {
    x.XChangeProperty(
      display,
      window,
      atom(name),
      atom(type),
      32,
      0,
      BigInt64Array.from(values, BigInt),
      values.length,
    );
  }
  const statesOf = (window: number) => listOf("_NET_WM_STATE", window).filter((state) => state !== atom(HIDDEN));
  function letClicksThrough(window: number): void {
    XShapeCombineRectangles(display, window, SHAPE.clicked, 0, 0, null, 0, 0, 0);
  }

  return {
    find: (title) => listOf("_NET_CLIENT_LIST").find((id) => readProperty(id, "_NET_WM_NAME").includes(title)) ?? 0,
    foreground: () => listOf("_NET_ACTIVE_WINDOW")[0] ?? 0,
    activate(window) {
      const event = Buffer.alloc(X_EVENT_SIZE);
      event.writeInt32LE(CLIENT_MESSAGE, 0);
      event.writeUInt32LE(window, 32);
      event.writeUInt32LE(atom("_NET_ACTIVE_WINDOW"), 40);
      event.writeInt32LE(32, 48);
      event.writeBigInt64LE(FROM_PAGER, 56);
      attempt(() => x.XSendEvent(display, root, 0, TO_WINDOW_MANAGER, event));
    },
    size(window) {
      const attributes = Buffer.alloc(ATTRIBUTES_SIZE);
      x.XGetWindowAttributes(display, window, attributes);
      return { width: attributes.readInt32LE(8), height: attributes.readInt32LE(12) };
    },
    async hide(window, isMinimized = false) {
      const states = statesOf(window);
      attempt(() => x.XWithdrawWindow(display, window, 0));
      // Waits until the window manager no longer manages the window. Before that, it would undo the changes.
      const isGone = await waitFor(() => !listOf("_NET_CLIENT_LIST").includes(window), WITHDRAW_LIMIT_MS);
      // The states were removed with that. They are set again, since the browser needs them to know that the page isn't
      // visible and how large it was.
      if (isMinimized && isGone) attempt(() => setProperty(window, "_NET_WM_STATE", "ATOM", [...states, atom(HIDDEN)]));
    },
    show(window, panel) {
      attempt(() => {
        if (panel) {
          // Window managers remove both when a window is hidden.
          setProperty(window, "_NET_WM_STATE", "ATOM", PANEL_STATES.map(atom));
          x.XMoveWindow(display, window, panel.at.x, panel.at.y);
        } else {
          setProperty(window, "_NET_WM_STATE", "ATOM", statesOf(window));
        }
        x.XMapRaised(display, window);
        if (panel) x.XMoveWindow(display, window, panel.at.x, panel.at.y);
      });
    },
    makePanel: (window, kind) =>
      attempt(() => {
        setProperty(window, "_MOTIF_WM_HINTS", "_MOTIF_WM_HINTS", NO_DECORATIONS);
        if (kind === "input") return;
        // Without the window manager, the window never gets the focus.
        const attributes = Buffer.alloc(ATTRIBUTES_SIZE);
        attributes.writeInt32LE(1, OVERRIDE_REDIRECT.at);
        x.XChangeWindowAttributes(display, window, OVERRIDE_REDIRECT.mask, attributes);
        letClicksThrough(window);
      }),
    cut(window, area, kind) {
      attempt(() => {
        const rectangle = Int16Array.of(area.x, area.y, area.width, area.height);
        XShapeCombineRectangles(display, window, SHAPE.seen, 0, 0, rectangle, 1, 0, 0);
        if (kind === "indicator") letClicksThrough(window);
      });
    },
  };
}
