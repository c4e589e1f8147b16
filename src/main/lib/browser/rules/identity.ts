// The partition for each profile, and the name under which the managed browser appears to sites.
import { createHash } from "node:crypto";

const BROWSER_BRAND = "VelmoraPersonal";

export function buildPersistentBrowserPartition(profileKey: string): string {
  return `persist:velmora-browser-${createHash("sha256").update(profileKey).digest("hex").slice(0, 32)}`;
}

export function buildVelmoraBrowserUserAgent(standard: string, version: string): string {
  const plain = standard.replace(/Headless/gi, "").replace(new RegExp(`\\s${BROWSER_BRAND}/\\S+`, "gi"), "");
  return `${plain.trim()} ${BROWSER_BRAND}/${version}`;
}
