// The number on the program's icon. On Linux the desktop's launchers listen on the message bus, on Windows the task bar
// shows a small picture over the window's button. The Dock of macOS belongs to the browser.
import type { Badge, HostWindow } from "./host.ts";
import { findSystemWindow } from "./panels/conceal.ts";
import { createWin32Windows } from "./panels/win32-windows.ts";
import type { DesktopSystem } from "./system/desktop-system.ts";
import { connectSessionBus, type SessionBus } from "./tray/session-bus.ts";

const LAUNCHER = "com.canonical.Unity.LauncherEntry";
/** The id of an installed build's entry in the desktop's menu. */
const LAUNCHER_ID = "application://velmora.desktop";

const TASK_BAR = {
  class: "{56FDF344-FD6D-11D0-958A-006097C9A090}",
  interface: "{EA1AFB91-9E28-4B86-90E9-9E9F8A5EEFAF}",
  /** The places of these methods in the object's table. */
  init: 3,
  setOverlay: 18,
};
const COM = {
  CoInitializeEx: "int32 (void *, uint32)",
  CLSIDFromString: "int32 (str16, void *)",
  CoCreateInstance: "int32 (void *, void *, uint32, void *, void *)",
};
const ICONS = {
  CreateIconFromResourceEx: "uintptr (void *, uint32, int, uint32, int, int, uint32)",
  DestroyIcon: "int (uintptr)",
};
const IN_PROCESS = 1;
const ICON_VERSION = 0x3_0000;
const ICON_SIZE = 32;

export function createBadge(platform: NodeJS.Platform, system: DesktopSystem | null): Badge {
  if (platform === "linux" && system) return createLauncherBadge();
  if (platform === "win32" && system) return createTaskBarBadge(system);
  return { set: async () => false };
}

function createLauncherBadge(): Badge {
  /** The connection stays open, because a launcher removes the number when its sender disconnects. */
  let bus: Promise<SessionBus | null> | undefined;
  return {
    async set(count) {
      if (count === 0 && !bus) return true;
      bus ??= connectSessionBus();
      const open = await bus;
      const properties = [
        ["count", ["x", count]],
        ["count-visible", ["b", count > 0]],
      ];
      open?.sendSignal("/velmora", LAUNCHER, "Update", "sa{sv}", [LAUNCHER_ID, properties]);
      return open !== null;
    },
  };
}

function createTaskBarBadge(system: DesktopSystem): Badge {
  const buttons = new WeakMap<HostWindow, { id: number; count: number }>();
  let taskBar: ReturnType<typeof openTaskBar> | undefined;
  let icon = 0;

  async function draw(window: HostWindow): Promise<boolean> {
    const button = buttons.get(window)!;
    button.id ||= await findSystemWindow(createWin32Windows(system.user32()), window.page);
    if (!button.id) return false;
    taskBar ??= openTaskBar(system);
    const { count } = button;
    const old = icon;
    icon = count > 0 ? taskBar.createIcon(await drawNumber(count)) : 0;
    const isDone = taskBar.setOverlay(button.id, icon, count > 0 ? `${count} 条待处理` : "");
    taskBar.destroyIcon(old);
    return isDone;
  }

  return {
    async set(count, window) {
      if (!buttons.has(window)) {
        if (count === 0) return true;
        buttons.set(window, { id: 0, count });
        // A window that was hidden, or was opened again, has a new button without the number.
        window.on("show", () => void draw(window));
        window.page.on("gone", () => void Object.assign(buttons.get(window)!, { id: 0 }));
      }
      buttons.get(window)!.count = count;
      return draw(window);
    },
  };
}

function openTaskBar({ native }: DesktopSystem) {
  const com = native.functions("ole32.dll", COM);
  const icons = native.functions("user32.dll", ICONS);
  const idOf = (text: string) => {
    const id = Buffer.alloc(16);
    com.CLSIDFromString(text, id);
    return id;
  };
  com.CoInitializeEx(null, 2);
  const made = Buffer.alloc(8);
  com.CoCreateInstance(idOf(TASK_BAR.class), null, IN_PROCESS, idOf(TASK_BAR.interface), made);
  const object = made.readBigUInt64LE();
  if (!object) throw new Error("Windows has no task bar");
  native.method(object, TASK_BAR.init, "int32 (void *)")();
  const setOverlay = native.method(object, TASK_BAR.setOverlay, "int32 (void *, uintptr, uintptr, str16)");
  return {
    setOverlay: (window: number, icon: number, text: string) => setOverlay(window, icon, text) === 0,
    createIcon: (data: Buffer) =>
      icons.CreateIconFromResourceEx(data, data.length, 1, ICON_VERSION, ICON_SIZE, ICON_SIZE, 0),
    destroyIcon: (icon: number) => icon && icons.DestroyIcon(icon),
  };
}

/**
 * Returns the number in the format of a Windows icon: a header, the lines from bottom to top, and a mask. The mask
 * stays empty because there is an opacity.
 */
async function drawNumber(count: number): Promise<Buffer> {
  const label = count > 99 ? "99+" : String(count);
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${ICON_SIZE}" height="${ICON_SIZE}" viewBox="0 0 16 16">
    <circle cx="8" cy="8" r="8" fill="#E5534B"/>
    <text x="8" y="12" fill="#fff" text-anchor="middle" font-weight="bold" font-family="Segoe UI,Arial,sans-serif"
      font-size="${[12, 10, 8][label.length - 1]}">${label}</text></svg>`;
  const { default: sharp } = await import("sharp");
  const pixels = await sharp(Buffer.from(drawing)).flip().ensureAlpha().raw().toBuffer();
  for (let at = 0; at < pixels.length; at += 4) {
    const red = pixels[at]!;
    pixels[at] = pixels[at + 2]!;
    pixels[at + 2] = red;
  }
  const header = Buffer.alloc(40);
  header.writeUInt32LE(header.length, 0);
  header.writeInt32LE(ICON_SIZE, 4);
  header.writeInt32LE(2 * ICON_SIZE, 8);
  header.writeUInt16LE(1, 12);
  header.writeUInt16LE(32, 14);
  return Buffer.concat([header, pixels, Buffer.alloc((ICON_SIZE * ICON_SIZE) / 8)]);
}
