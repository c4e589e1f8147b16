// The browser's profile. Functions that only make sense in a normal browser are switched off before the first start.
import { mkdirSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";

const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

export function prepareProfile(folder: string): void {
  const settings = join(folder, "Default");
  mkdirSync(settings, { recursive: true, mode: 0o700 });
  removeForeignLock(folder);
  try {
    writeFileSync(join(settings, "Preferences"), JSON.stringify(PREFERENCES), { flag: "wx", mode: 0o600 });
  } catch (error) {
    // The file exists: the browser has written its own settings since the first start.
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
}

/**
 * A browser that was killed leaves a lock. The next one takes it over, but not if the computer's name has changed, as
 * in containers. Only one program uses this profile at a time, so such a lock is always an old one.
 */
function removeForeignLock(folder: string): void {
  const lock = join(folder, "SingletonLock");
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // There is no lock.
  }
}
