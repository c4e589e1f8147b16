import { expect, it } from "vitest";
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
