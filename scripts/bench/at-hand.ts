// From the key press to the focused field of the quick task, and what an idle core pays for holding three shortcuts.

import { readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { waitFor } from "../../src/host/panels/system-windows.ts";
import { createX11Windows } from "../../src/host/panels/x11-windows.ts";
import { native } from "../../src/host/system/native.ts";
import { connectX11 } from "../../src/host/system/x11.ts";
import { launchApp, signIn } from "../../tests/app/index.ts";
import { NO_SCREEN, startScreen } from "../../tests/app/screen.ts";
import { pageOfKind } from "../../tests/at-hand/desk.ts";
import { findMarkedProcesses } from "../processes.ts";
import { type Measurement, middle } from "./parts/figures.ts";

const ROUNDS = 9;
const SETTLE_MS = 15_000;
const IDLE_MS = 10_000;
const CONTROL_ALT_J = [0xffe3, 0xffe9, 0x6a];
const TICK_MS = 10;
const IS_READY = "document.hasFocus() && document.activeElement.matches('textarea')";

const measure = async (): ReturnType<Measurement> => {
  if (NO_SCREEN) return { "quick task": NO_SCREEN };
  await using screen = await startScreen();
  await using app = await launchApp({ screen });
  await signIn(app);
  const processes = await findMarkedProcesses(`VELMORA_PERSONAL_TEST_HOME=${app.dataRoot}`);
  const { pid } = processes.find(({ command }) => command === "Velmora")!;
  async function idleWith(shortcutOverrides: object): Promise<number> {
    await app.page.evaluate(`pageBridge.updateSettings(${JSON.stringify({ shortcutOverrides })})
      .then(() => pageBridge.reregisterGlobalShortcuts())`);
    await pause(SETTLE_MS);
    const before = processorMs(pid);
    await pause(IDLE_MS);
    return (100 * (processorMs(pid) - before)) / IDLE_MS;
  }
  const paused = { win: null };
  const bare = await idleWith({ "quick-task": paused, "show-main-window": paused, "voice-dictation": paused });
  const idle = await idleWith({ "quick-task": { win: "Ctrl+Alt+J" } });

  // The key is pressed without xdotool, because starting that takes longer than what is measured.
  const x11 = connectX11(native, screen.env.DISPLAY);
  const windows = createX11Windows(native, x11);
  const { XTestFakeKeyEvent } = native.functions("libXtst.so.6", {
    XTestFakeKeyEvent: "int (void *, uint, int, ulong)",
  });
  const codes = CONTROL_ALT_J.map((keysym) => x11.x.XKeysymToKeycode(x11.display, keysym));

  /** Milliseconds from the key press until the panel has the keyboard focus and a cursor in its field. */
  async function timePress(): Promise<number> {
    const pressed = performance.now();
    x11.attempt(() => {
      for (const isDown of [1, 0]) for (const code of codes) XTestFakeKeyEvent(x11.display, code, isDown, 0);
    });
    const panel = await pageOfKind(app, "quick-task");
    await waitFor(async () => windows.size(windows.foreground()).width === 680 && panel.evaluate(IS_READY), 30_000);
    const time = performance.now() - pressed;
    await screen.xdotool("sleep", 0.2, "key", "Escape", "sleep", 0.4);
    return time;
  }
  const first = await timePress();
  const later: number[] = [];
  for (let round = 0; round < ROUNDS; round++) later.push(await timePress());
  // Without this, the library would end this process when the X server is closed.
  native.functions("libX11.so.6", { XCloseDisplay: "int (void *)" }).XCloseDisplay(x11.display);
  return {
    "key press to the quick task's field, the first time": `${first.toFixed(0)} ms`,
    "key press to the quick task's field, later": { value: middle(later), unit: "ms", goal: 100 },
    "idle core without shortcuts, of one processor": `${bare.toFixed(1)} %`,
    "idle core with three shortcuts held, of one processor": { value: idle, unit: "%", goal: 1 },
  };
};
export default measure;

function processorMs(pid: number): number {
  const [user, system] = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1]!.split(" ").slice(11, 13);
  return (Number(user) + Number(system)) * TICK_MS;
}
