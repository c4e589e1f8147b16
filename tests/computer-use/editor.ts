// Starts a real application for the driver: Mousepad, on a screen with a session bus that provides the accessibility
// trees.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isInstalled, NO_SCREEN, type Screen } from "../app/screen.ts";

/** The required programs, and their Debian packages. */
export const EDITOR_PROGRAMS = {
  mousepad: "mousepad",
  "dbus-launch": "dbus-x11",
  "/usr/libexec/at-spi-bus-launcher": "at-spi2-core",
};

const missing = NO_SCREEN ? [] : Object.keys(EDITOR_PROGRAMS).filter((program) => !isInstalled(program));
/** The reason why tests with the real driver are skipped. Empty if they can run. */
export const NO_EDITOR = missing.length > 0 ? `Tests of computer use need ${missing.join(", ")}.` : NO_SCREEN;

export interface Editor extends Disposable {
  /** The environment with which a program can read the editor's accessibility tree. */
  env: NodeJS.ProcessEnv;
  /** The path of the open file. */
  file: string;
  pid: number;
  windowId: number;
}

export async function startEditor(screen: Screen): Promise<Editor> {
  const folder = mkdtempSync(join(tmpdir(), "velmora-editor-"));
  const file = join(folder, "note.txt");
  writeFileSync(file, "old words");
  // Otherwise, a Mousepad that was killed would ask whether to restore its files.
  const own = { GSETTINGS_BACKEND: "memory", XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, XDG_RUNTIME_DIR: folder };
  // Started in its own process group, so that the services it starts also end.
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    env: { ...process.env, ...screen.env, ...own },
    stdio: ["ignore", "pipe", "ignore"],
    detached: true,
  });
  const env = { DBUS_SESSION_BUS_ADDRESS: String(await once(bus.stdout, "data")).trim() };
  const { pid } = screen.start("mousepad", ["--disable-server", file], { ...env, ...own });
  const windowId = Number(await screen.xdotool("search", "--sync", "--onlyvisible", "--name", "note.txt"));
  return {
    env,
    file,
    pid: pid!,
    windowId,
    [Symbol.dispose]() {
      process.kill(-bus.pid!, "SIGKILL");
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
