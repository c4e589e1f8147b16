import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { findBrowser } from "./find.ts";

const windows = { ProgramFiles: "C:\\Program Files", LOCALAPPDATA: "C:\\Users\\a\\AppData\\Local" };

it.each([
  ["linux", { PATH: "/bin:/opt/bin" }, ["/bin/chromium", "/opt/bin/google-chrome"], "/opt/bin/google-chrome"],
  ["linux", { PATH: "/bin", VELMORA_BROWSER: "/my/browser" }, ["/bin/chromium", "/my/browser"], "/my/browser"],
  ["linux", { PATH: "/bin", VELMORA_BROWSER: "/missing" }, ["/bin/chromium"], null],
  [
    "darwin",
    { HOME: "/Users/a" },
    ["/Users/a/Applications/Chromium.app/Contents/MacOS/Chromium"],
    "/Users/a/Applications/Chromium.app/Contents/MacOS/Chromium",
  ],
  [
    "win32",
    windows,
    ["C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe"],
    "C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe",
  ],
] as const)("finds the browser on %s with %o", (platform, env, installed, found) => {
  const isProgram = (path: string): boolean => (installed as readonly string[]).includes(path);
  expect(findBrowser({ platform, env, isProgram })).toBe(found);
});

it.runIf(process.platform === "linux")("passes over Ubuntu's own Chromium, unless the person has chosen it", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const add = (name: string, script: string) => writeFileSync(join(folder, name), script, { mode: 0o755 });
  add("snap", "");
  symlinkSync("snap", join(folder, "chromium"));
  add("chromium-browser", '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  const env = { PATH: folder };
  expect(findBrowser({ env })).toBeNull();
  add("microsoft-edge", "");
  expect(findBrowser({ env })).toBe(join(folder, "microsoft-edge"));
  const chosen = join(folder, "chromium");
  expect(findBrowser({ env: { ...env, VELMORA_BROWSER: chosen } })).toBe(chosen);
});
