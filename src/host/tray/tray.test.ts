import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TrayEntry } from "../host.ts";
import { callBus, connectSessionBus, type SessionBus } from "./session-bus.ts";
import { openStatusItem } from "./tray.ts";

const hasBus = spawnSync("dbus-daemon", ["--version"]).status === 0;
const WATCHER = "org.kde.StatusNotifierWatcher";

let daemon: ChildProcess;
let desktop: SessionBus;
beforeEach(async () => {
  if (!hasBus) return;
  daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], { stdio: ["ignore", "pipe", "ignore"] });
  const [address] = await once(createInterface({ input: daemon.stdout! }), "line");
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
  desktop = (await connectSessionBus())!;
});
afterEach(async () => {
  vi.unstubAllEnvs();
  desktop?.connection.end();
  daemon?.kill();
});

test.runIf(hasBus)("the desktop shows the icon, and its menu does what was chosen", async () => {
  const chosen: string[] = [];
  const choose = (label: string): TrayEntry => ({ label, onClick: () => void chosen.push(label) });
  const options = {
    id: "velmora",
    title: "Velmora",
    icon: join(import.meta.dirname, "../../../resources/personal-icon.png"),
    menu: () => [choose("一"), {}, { label: "更多", entries: [choose("二")] }],
    onClick: () => void chosen.push("icon"),
  };
  expect(await openStatusItem(options)).toBeNull();

  let item = "";
  const watcher = {
    RegisterStatusNotifierItem(name: string) {
      item = name;
    },
  };
  const methods: Record<string, [string, string]> = { RegisterStatusNotifierItem: ["s", ""] };
  desktop.exportInterface(watcher, "/StatusNotifierWatcher", { name: WATCHER, methods, properties: {}, signals: {} });
  const bus = { destination: "org.freedesktop.DBus", path: "/org/freedesktop/DBus", interface: "org.freedesktop.DBus" };
  await callBus(desktop, bus, "RequestName", "su", [WATCHER, 0]);
  const icon = await openStatusItem(options);

  const statusItem = { destination: item, path: "/StatusNotifierItem", interface: "org.kde.StatusNotifierItem" };
  await callBus(desktop, statusItem, "Activate", "ii", [0, 0]);
  const menu = { destination: item, path: "/MenuBar", interface: "com.canonical.dbusmenu" };
  expect(await callBus(desktop, menu, "AboutToShow", "i", [0])).toBe(true);
  const entries = JSON.stringify(await callBus(desktop, menu, "GetGroupProperties", "aias", [[], []]));
  for (const text of ["一", "separator", "更多", "submenu", "二"]) expect(entries).toContain(`"${text}"`);
  for (const id of [1, 4]) await callBus(desktop, menu, "Event", "isvu", [id, "clicked", ["s", ""], 0]);
  expect(chosen).toEqual(["icon", "一", "二"]);
  icon!.close();
});
