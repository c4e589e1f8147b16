// Sees to it that a browser is there to show the program's windows.
import { findBrowser } from "../../src/host/browser/find.ts";
import { installSystemPackage, isUbuntu } from "./system-packages.ts";

/** If there is none and it isn't required, only a line of advice is printed. */
export function ensureBrowser(required: boolean): void {
  if (findBrowser()) return;
  const { VELMORA_BROWSER: chosen } = process.env;
  if (chosen) throw new Error(`Please correct or unset VELMORA_BROWSER: it names no program (${chosen}).`);
  if (!isUbuntu()) installSystemPackage("chromium", "browser");
  if (findBrowser()) return;
  const advice = isUbuntu()
    ? "Please install Google Chrome or Microsoft Edge (Ubuntu's own Chromium can't read the program's data)"
    : "Please install Chromium, Google Chrome or Microsoft Edge";
  if (required) throw new Error(`${advice}: it shows the program's windows.`);
  console.log(`${advice} if agents are to use a browser on this computer.`);
}
