// The icon in the notification area of Windows. An open menu blocks its thread, so this runs in a separate process.
import type { Native } from "../system/native.ts";
import { loadUser32, MESSAGE_SIZE, PM_REMOVE } from "../system/user32.ts";
import type { FromTray, MenuLine, ToTray } from "./helper-tray.ts";

const MENUS_AND_WINDOWS = {
  CreateWindowExW: "uintptr (uint32, str16, str16, uint32, int, int, int, int, uintptr, uintptr, uintptr, void *)",
  SetWindowLongPtrW: "void *(uintptr, int, void *)",
  DefWindowProcW: "intptr (uintptr, uint32, uintptr, intptr)",
  DispatchMessageW: "intptr (void *)",
  PostMessageW: "int (uintptr, uint32, uintptr, intptr)",
  RegisterWindowMessageW: "uint32 (str16)",
  GetSystemMetrics: "int (int)",
  LoadImageW: "uintptr (uintptr, str16, uint32, int, int, uint32)",
  CreatePopupMenu: "uintptr ()",
  AppendMenuW: "int (uintptr, uint32, uintptr, str16)",
  TrackPopupMenu: "int (uintptr, uint32, int, int, int, uintptr, void *)",
  DestroyMenu: "int (uintptr)",
};

const GWLP_WNDPROC = -4;
const ICON_MESSAGE = 0x8001;
/** Releasing the left and the right button. */
const CLICKS = [0x202, 0x205];
const SM_CXSMICON = 49;
const IMAGE_ICON = 1;
const LR_LOADFROMFILE = 0x10;
const NIM = { add: 0, delete: 2 };
/** These fields are set: the message, the picture and the text. */
const ICON_FIELDS = 1 | 2 | 4;
const MF = { grayed: 0x1, popup: 0x10, separator: 0x800 };
/** Both buttons can choose an entry, whose id is returned. */
const TRACK_FLAGS = 0x2 | 0x80 | 0x100;
const LOOK_MS = 30;

/** Returns the function that handles the core's messages. */
export function createNotifyIcon(native: Native, tell: (message: FromTray) => void): (message: ToTray) => void {
  const user = { ...loadUser32(native), ...native.functions("user32.dll", MENUS_AND_WINDOWS) };
  const { Shell_NotifyIconW } = native.functions("shell32.dll", { Shell_NotifyIconW: "int (uint32, void *)" });
  const taskbarCreated = user.RegisterWindowMessageW("TaskbarCreated");
  // A window that is never shown. It isn't one for messages only, since that would not be told if the task bar has
  // restarted.
  const window = user.CreateWindowExW(0, "STATIC", "Velmora", 0, 0, 0, 0, 0, 0, 0, 0, null);
  const data = Buffer.alloc(976);
  let pump: NodeJS.Timeout | undefined;

  const procedure = native.callback("intptr (uintptr, uint32, uintptr, intptr)", (own, message, first, second) => {
    if (message === taskbarCreated) Shell_NotifyIconW(NIM.add, data);
    else if (message === ICON_MESSAGE && CLICKS.includes(Number(second))) tell({ opening: true });
    return user.DefWindowProcW(own, message, first, second);
  });
  user.SetWindowLongPtrW(window, GWLP_WNDPROC, procedure);

  function show(title: string, file: string): void {
    const size = user.GetSystemMetrics(SM_CXSMICON);
    const icon = user.LoadImageW(0, file, IMAGE_ICON, size, size, LR_LOADFROMFILE);
    data.writeUInt32LE(data.length, 0);
    data.writeBigUInt64LE(BigInt(window), 8);
    data.writeUInt32LE(ICON_FIELDS, 20);
    data.writeUInt32LE(ICON_MESSAGE, 24);
    data.writeBigUInt64LE(BigInt(icon), 32);
    data.write(title, 40, 254, "utf16le");
    if (!window || !icon || !Shell_NotifyIconW(NIM.add, data)) throw new Error("Windows shows no icon");
    const message = Buffer.alloc(MESSAGE_SIZE);
    pump = setInterval(() => {
      while (user.PeekMessageW(message, 0, 0, 0, PM_REMOVE)) user.DispatchMessageW(message);
    }, LOOK_MS);
    tell({ ready: true });
  }

  function menuOf(lines: MenuLine[]): number {
    const menu = user.CreatePopupMenu();
    for (const { id, label, disabled, entries } of lines) {
      // A single "&" would underline the next letter.
      const text = label?.replaceAll("&", "&&") ?? null;
      if (text === null) user.AppendMenuW(menu, MF.separator, 0, null);
      else if (entries) user.AppendMenuW(menu, MF.popup, menuOf(entries), text);
      else user.AppendMenuW(menu, disabled ? MF.grayed : 0, id, text);
    }
    return menu;
  }

  function openMenu(lines: MenuLine[]): void {
    const menu = menuOf(lines);
    const point = Buffer.alloc(8);
    user.GetCursorPos(point);
    // Without these two calls, the menu would stay open after a click elsewhere.
    user.SetForegroundWindow(window);
    const chosen = user.TrackPopupMenu(menu, TRACK_FLAGS, point.readInt32LE(0), point.readInt32LE(4), 0, window, null);
    user.PostMessageW(window, 0, 0, 0);
    user.DestroyMenu(menu);
    if (chosen) tell({ chosen });
  }

  return (message) => {
    if ("show" in message) return show(message.show.title, message.show.icon);
    if ("menu" in message) return openMenu(message.menu);
    clearInterval(pump);
    Shell_NotifyIconW(NIM.delete, data);
  };
}
