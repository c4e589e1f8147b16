// The browser's profile. Functions that only make sense in a normal browser are switched off before the first start.
import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { renameWhenFree } from "../busy-files.ts";
import { APP_HOST } from "../server/origins.ts";

/** The part that is changed here after the first start. */
interface Preferences {
  profile?: {
    password_manager_enabled?: boolean;
    content_settings?: { exceptions?: { notifications?: Record<string, { setting: number }> } };
  };
}

const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/**
 * On Linux, the browser tells of a saved file beside a window without an address bar, and only a white piece of that is
 * seen, above the page's buttons.
 */
const SILENT_DOWNLOADS = process.platform === "linux" && { download_bubble: { partial_view_enabled: false } };

const OWN_PAGES = `http://${APP_HOST}:80,*`;
const ALLOWED = 1;

export function prepareProfile(folder: string): void {
  const settings = join(folder, "Default");
  mkdirSync(settings, { recursive: true, mode: 0o700 });
  removeForeignLock(folder);
  const file = join(settings, "Preferences");
  const preferences = readPreferences(file);
  if (!preferences || allowsNotifications(preferences)) return;
  try {
    writeFileSync(`${file}.tmp`, JSON.stringify(withOwnSettings(preferences)), { mode: 0o600 });
    renameWhenFree(`${file}.tmp`, file);
  } catch (error) {
    console.warn("[host] the browser's settings could not be changed:", error);
  }
}

/** Since the first start, the browser has written its own settings. Null if they are damaged: it repairs them itself. */
function readPreferences(file: string): Preferences | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? PREFERENCES : null;
  }
}

const allowsNotifications = ({ profile }: Preferences) =>
  profile?.content_settings?.exceptions?.notifications?.[OWN_PAGES]?.setting === ALLOWED;

/**
 * Lets the program's own pages show notifications. If the protocol allowed it, that would also count for a stranger's
 * page in a frame.
 */
function withOwnSettings({ profile, ...others }: Preferences): Preferences {
  const settings = profile?.content_settings;
  const notifications = { ...settings?.exceptions?.notifications, [OWN_PAGES]: { setting: ALLOWED } };
  const exceptions = { ...settings?.exceptions, notifications };
  return { ...others, ...SILENT_DOWNLOADS, profile: { ...profile, content_settings: { ...settings, exceptions } } };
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
