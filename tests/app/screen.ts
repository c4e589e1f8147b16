// A virtual screen for tests that need real windows and keys: Xvfb with Openbox, controlled with xdotool.
//
//   it.skipIf(NO_SCREEN)("…", async () => {
//     await using screen = await startScreen();
//     await using app = await launchApp({ screen });
//     await screen.xdotool("key", "ctrl+shift+p");
import { type ChildProcess, execFile, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";

/** The required programs, and their Debian packages. */
export const SCREEN_PROGRAMS = { Xvfb: "xvfb", openbox: "openbox", xdotool: "xdotool", "dbus-daemon": "dbus-daemon" };

export const isInstalled = (program: string) => spawnSync("sh", ["-c", 'command -v "$0"', program]).status === 0;

const missing = Object.keys(SCREEN_PROGRAMS).filter((program) => process.platform !== "linux" || !isInstalled(program));
/** The reason why tests on a screen are skipped. Empty if they can run. */
export const NO_SCREEN = missing.length > 0 ? `Tests on a screen need Linux with ${missing.join(", ")}.` : "";

export interface Screen extends AsyncDisposable {
  /** The environment for programs on this screen. It separates them from the desktop on which the tests are started. */
  env: NodeJS.ProcessEnv;
  /** Returns the trimmed output. */
  xdotool(...args: (string | number)[]): Promise<string>;
  /** Starts another application, which ends together with the screen. */
  start(program: string, args?: string[], env?: NodeJS.ProcessEnv): ChildProcess;
}

export async function startScreen(size = "1600x1000"): Promise<Screen> {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const [number] = await once(server.stdio[3] as Readable, "data");
  const env = {
    DISPLAY: `:${String(number).trim()}`,
    WAYLAND_DISPLAY: undefined,
    XDG_SESSION_TYPE: "x11",
    DBUS_SESSION_BUS_ADDRESS: "disabled:",
  };
  const started: ChildProcess[] = [server];
  const screen: Screen = {
    env,
    async xdotool(...args) {
      const { stdout } = await promisify(execFile)("xdotool", args.map(String), { env: { ...process.env, ...env } });
      return stdout.trim();
    },
    start(program, args = [], more = {}) {
      const child = spawn(program, args, { env: { ...process.env, ...env, ...more }, stdio: "ignore" });
      started.unshift(child);
      return child;
    },
    async [Symbol.asyncDispose]() {
      for (const child of started) if (child.kill()) await once(child, "exit");
    },
  };
  const manager = screen.start("openbox", ["--sm-disable"]);
  // xdotool only gets an answer when the window manager is ready.
  while (manager.exitCode === null && !(await screen.xdotool("get_num_desktops").catch(() => ""))) await pause(50);
  return screen;
}
