// Sees to it that a browser is there to show the program's windows.
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { findBrowser } from "../../src/host/browser/find.ts";

const APT_STEPS = [
  ["update", "-q"],
  ["install", "-y", "-q", "--no-install-recommends", "chromium"],
];

/** Where it is not required, one line of advice has to do. */
export function ensureBrowser(required: boolean): void {
  if (findBrowser()) return;
  const { VELMORA_BROWSER: chosen } = process.env;
  if (chosen) throw new Error(`Please correct or unset VELMORA_BROWSER: it names no program (${chosen}).`);
  if (isDebianRoot()) installChromium();
  if (findBrowser()) return;
  const advice = "Please install Chromium, Google Chrome or Microsoft Edge";
  if (required) throw new Error(`${advice}: it shows the program's windows.`);
  console.log(`${advice} if agents are to use a browser on this computer.`);
}

function installChromium(): void {
  console.log("No browser found: installing chromium from the system's packages …");
  for (const args of APT_STEPS) {
    const { status, stdout } = spawnSync("apt-get", args, {
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
      encoding: "utf8",
      stdio: ["ignore", "pipe", "inherit"],
    });
    if (status !== 0) console.error(stdout.trimEnd());
  }
}

function isDebianRoot(): boolean {
  if (process.platform !== "linux" || process.getuid?.() !== 0) return false;
  try {
    return /^ID(_LIKE)?=.*(debian|ubuntu)/m.test(readFileSync("/etc/os-release", "utf8"));
  } catch {
    return false;
  }
}
