// An icon in the desktop's tray. On Linux it is an item on the message bus, for desktops that show such items.
import { randomInt } from "node:crypto";
import type { Tray, TrayOptions } from "../host.ts";
import { exportMenu } from "./bus-menu.ts";
import { type BusInterface, callBus, connectSessionBus } from "./session-bus.ts";

const WATCHER = {
  destination: "org.kde.StatusNotifierWatcher",
  path: "/StatusNotifierWatcher",
  interface: "org.kde.StatusNotifierWatcher",
};
const BUS = { destination: "org.freedesktop.DBus", path: "/org/freedesktop/DBus", interface: "org.freedesktop.DBus" };
const MENU_PATH = "/MenuBar";
const ICON_SIZE = 48;

const ITEM: BusInterface = {
  name: "org.kde.StatusNotifierItem",
  methods: { Activate: ["ii", ""], SecondaryActivate: ["ii", ""], ContextMenu: ["ii", ""], Scroll: ["is", ""] },
  properties: {
    Category: "s",
    Id: "s",
    Title: "s",
    Status: "s",
    IconName: "s",
    IconPixmap: "a(iiay)",
    ToolTip: "(sa(iiay)ss)",
    ItemIsMenu: "b",
    Menu: "o",
  },
  signals: { NewIcon: [""], NewStatus: ["s"] },
};

export function createTray(platform: NodeJS.Platform, onScreen: boolean): Tray {
  return {
    async open(options) {
      return platform === "linux" && onScreen ? openStatusItem(options) : null;
    },
  };
}

export async function openStatusItem({ id, title, icon, menu, onClick }: TrayOptions) {
  const bus = await connectSessionBus();
  if (!bus) return null;
  const hasTray = await callBus(bus, BUS, "NameHasOwner", "s", [WATCHER.destination]);
  if (!hasTray) {
    bus.connection.end();
    return null;
  }
  const pixmap = [await readPixels(icon)];
  const item = {
    Category: "ApplicationStatus",
    Id: id,
    Title: title,
    Status: "Active",
    IconName: "",
    IconPixmap: pixmap,
    ToolTip: ["", [], title, ""],
    // A click opens the menu. Desktops that don't know this call "Activate".
    ItemIsMenu: true,
    Menu: MENU_PATH,
    Activate: () => onClick(),
    SecondaryActivate() {},
    ContextMenu() {},
    Scroll() {},
  };
  bus.exportInterface(item, "/StatusNotifierItem", ITEM);
  exportMenu(bus, MENU_PATH, menu);
  const name = `org.kde.StatusNotifierItem-${process.pid}-${randomInt(1_000_000)}`;
  await callBus(bus, BUS, "RequestName", "su", [name, 0]);
  await callBus(bus, WATCHER, "RegisterStatusNotifierItem", "s", [name]);
  return { close: () => bus.connection.end() };
}

/** Width, height, and for each pixel its opacity, red, green and blue. */
async function readPixels(icon: string): Promise<[number, number, Buffer]> {
  const { default: sharp } = await import("sharp");
  const pixels = await sharp(icon).resize(ICON_SIZE, ICON_SIZE).ensureAlpha().raw().toBuffer();
  for (let at = 0; at < pixels.length; at += 4)
    pixels.writeUInt32BE(((pixels[at + 3]! << 24) | (pixels.readUInt32BE(at) >>> 8)) >>> 0, at);
  return [ICON_SIZE, ICON_SIZE, pixels];
}
