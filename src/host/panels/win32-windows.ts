// The functions of Windows for the browser's windows.
import type { User32 } from "../system/user32.ts";
import type { SystemWindows } from "./system-windows.ts";

const BROWSER_CLASS = "Chrome_WidgetWin_1";
const TITLE_LENGTH = 256;
const SW_HIDE = 0;
const SW_SHOWNA = 8;
const GWL_EXSTYLE = -20;
const WS_EX = { transparent: 0x20, toolWindow: 0x80, appWindow: 0x4_0000, layered: 0x8_0000, noActivate: 0x800_0000 };
const STYLES = {
  input: WS_EX.toolWindow,
  indicator: WS_EX.toolWindow | WS_EX.noActivate | WS_EX.layered | WS_EX.transparent,
};
const LWA_ALPHA = 2;
const HWND_TOPMOST = -1;
/** Flags that only raise the window: no new size, no new place, no focus. */
const ONLY_RAISE = 0x1 | 0x2 | 0x10;

export function createWin32Windows(user: User32): SystemWindows {
  const next = (after: number) => user.FindWindowExW(0, after, BROWSER_CLASS, null);

  return {
    find(title) {
      const text = Buffer.alloc(TITLE_LENGTH * 2);
      for (let window = next(0); window; window = next(window)) {
        const length = user.GetWindowTextW(window, text, TITLE_LENGTH);
        if (text.toString("utf16le", 0, length * 2).includes(title)) return window;
      }
      return 0;
    },
    foreground: () => user.GetForegroundWindow(),
    activate(window) {
      // Windows only lets a thread change the foreground window if it is attached to the input of the present one.
      const threads = [user.GetCurrentThreadId(), user.GetWindowThreadProcessId(user.GetForegroundWindow(), null)];
      user.AttachThreadInput(...threads, 1);
      user.SetForegroundWindow(window);
      user.AttachThreadInput(...threads, 0);
    },
    size(window) {
      const sides = Buffer.alloc(16);
      user.GetWindowRect(window, sides);
      return {
        width: sides.readInt32LE(8) - sides.readInt32LE(0),
        height: sides.readInt32LE(12) - sides.readInt32LE(4),
      };
    },
    hide: async (window) => void user.ShowWindow(window, SW_HIDE),
    // The browser itself sets the position, since only it knows the pixels if displays have different scales.
    show(window, panel) {
      user.ShowWindow(window, SW_SHOWNA);
      if (panel) user.SetWindowPos(window, HWND_TOPMOST, 0, 0, 0, 0, ONLY_RAISE);
    },
    makePanel(window, kind) {
      const style = STYLES[kind];
      user.SetWindowLongW(window, GWL_EXSTYLE, (user.GetWindowLongW(window, GWL_EXSTYLE) & ~WS_EX.appWindow) | style);
      // Such a window is invisible until its opacity was set.
      if (style & WS_EX.layered) user.SetLayeredWindowAttributes(window, 0, 255, LWA_ALPHA);
      return (user.GetWindowLongW(window, GWL_EXSTYLE) & style) === style;
    },
    cut(window, { x, y, width, height }) {
      // The region belongs to the window now, and must not be deleted.
      user.SetWindowRgn(window, user.CreateRectRgn(x, y, x + width, y + height), 1);
    },
  };
}
