// The desktop host for tests of the core: it records what it is asked to do and plays prepared answers.
//
//   const host = createFakeHost();
//   registerSomething(host.channel);
//   host.dialogs.answers.open.push(["/tmp/a.txt"]);
//   expect(await host.call("files:choose")).toEqual(["/tmp/a.txt"]);
//   expect(host.callsOf("shell.openPath")).toEqual([["/tmp/a.txt"]]);

import { tmpdir } from "node:os";
import { createFolders } from "../folders.ts";
import type { Displays, Host, HostOptions } from "../host.ts";
import { createFakeApp, type FakeApp } from "./fake-app.ts";
import { createFakeCapture, type FakeCapture } from "./fake-capture.ts";
import { createFakeChannel, type FakeChannel } from "./fake-channel.ts";
import {
  createFakeClipboard,
  createFakeDialogs,
  createFakeNotify,
  createFakeSecrets,
  createFakeShell,
  type FakeClipboard,
  type FakeDialogs,
  type FakeNotify,
  type FakeSecrets,
  type FakeShell,
} from "./fake-desktop.ts";
import { createFakeFiles, type FakeFiles } from "./fake-files.ts";
import {
  createFakePanels,
  createFakePaste,
  createFakeShortcuts,
  type FakePanels,
  type FakePaste,
  type FakeShortcuts,
} from "./fake-panels.ts";
import { createFakePartitions, type FakePartitions } from "./fake-partitions.ts";
import { createFakePower, type FakePower } from "./fake-power.ts";
import { createFakeUtility, type FakeUtility } from "./fake-utility.ts";
import { createFakeWindows, type FakeWindow, type FakeWindows } from "./fake-windows.ts";

export interface HostCall {
  /** Such as "shell.openPath". */
  name: string;
  args: unknown[];
}

export type Recorder = (name: string, ...args: unknown[]) => void;

export interface FakeHost extends Host {
  app: FakeApp;
  windows: FakeWindows;
  channel: FakeChannel;
  utility: FakeUtility;
  files: FakeFiles;
  capture: FakeCapture;
  secrets: FakeSecrets;
  dialogs: FakeDialogs;
  clipboard: FakeClipboard;
  notify: FakeNotify;
  displays: Displays & { readonly list: Awaited<ReturnType<Displays["all"]>> };
  shell: FakeShell;
  power: FakePower;
  panels: FakePanels;
  shortcuts: FakeShortcuts;
  paste: FakePaste;
  partitions(): Promise<FakePartitions>;
  /** Everything asked of the desktop, in order. */
  readonly calls: HostCall[];
  /** The arguments of each call of that name. */
  callsOf(name: string): unknown[][];
  /** Sends a request as the first window's page would; without a window one is made. */
  call(channel: string, ...args: unknown[]): Promise<unknown>;
  callFrom(window: FakeWindow, channel: string, ...args: unknown[]): Promise<unknown>;
  /** The same for requests that keep the page waiting. */
  callSync(channel: string, value?: unknown): unknown;
}

export type FakeHostOptions = Partial<HostOptions> & { platform?: NodeJS.Platform; argv?: string[] };

export function createFakeHost(options: FakeHostOptions = {}): FakeHost {
  const calls: HostCall[] = [];
  const record: Recorder = (name, ...args) => void calls.push({ name, args });
  const windows = createFakeWindows(record);
  const channel = createFakeChannel();
  const partitions = createFakePartitions();
  const list = [
    {
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 0, width: 1920, height: 1040 },
      primary: true,
      scale: 1,
    },
  ];
  return {
    calls,
    callsOf: (name) => calls.filter((call) => call.name === name).map((call) => call.args),
    call: (name, ...args) => channel.request(windows.first(), name, args),
    callFrom: (window, name, ...args) => channel.request(window, name, args),
    callSync: (name, value) => channel.requestSync(windows.first(), name, value),
    app: createFakeApp(record, options),
    windows,
    channel,
    utility: createFakeUtility(record),
    files: createFakeFiles(),
    capture: createFakeCapture(record),
    secrets: createFakeSecrets(),
    dialogs: createFakeDialogs(record),
    clipboard: createFakeClipboard(record),
    notify: createFakeNotify(record),
    displays: { list, all: async () => list },
    shell: createFakeShell(record),
    power: createFakePower(),
    folders: createFolders({ run: null, home: options.folder ?? tmpdir() }),
    partitions: async () => partitions,
    menu: { available: () => true, set: (menus) => record("menu.set", menus) },
    panels: createFakePanels(windows),
    shortcuts: createFakeShortcuts(),
    // The pointer is on the last display of the list.
    pointer: { available: () => true, display: async () => list.at(-1) ?? null },
    paste: createFakePaste(record),
    badge: {
      async set(count) {
        record("badge.set", count);
        return true;
      },
    },
    tray: {
      isShown: () => calls.findLast(({ name }) => name.startsWith("tray."))?.name === "tray.open",
      async open(options) {
        record("tray.open", options);
        return { close: () => record("tray.close") };
      },
    },
  };
}
