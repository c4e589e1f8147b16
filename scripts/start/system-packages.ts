// Installs what the machine lacks, where that needs no question: as root on Debian and its relatives.
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";

/** Does nothing elsewhere. Whoever asks looks afterwards whether it has helped. */
export function installSystemPackage(name: string, missing: string): void {
  if (!isDebianRoot()) return;
  console.log(`No ${missing} found: installing ${name} from the system's packages …`);
  for (const args of [["update"], ["install", "-y", "--no-install-recommends", name]]) {
    const { status, stdout, stderr } = spawnSync("apt-get", ["-q", ...args], {
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
      encoding: "utf8",
    });
    if (status !== 0) console.error(`${stdout}${stderr}`.trimEnd());
  }
}

const isDebianRoot = () => process.getuid?.() === 0 && isSystem(/^ID(_LIKE)?=.*(debian|ubuntu)/m);
export const isUbuntu = (): boolean => isSystem(/^ID="?ubuntu/m);

function isSystem(pattern: RegExp): boolean {
  if (process.platform !== "linux") return false;
  try {
    return pattern.test(readFileSync("/etc/os-release", "utf8"));
  } catch {
    return false;
  }
}
