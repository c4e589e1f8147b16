// Finds out which disk or share holds a path. Nothing is looked at there, since a share that is out of reach may never
// answer.
import fs from "node:fs";
import { dirname, join, parse, resolve, sep } from "node:path";
import { isPathWithinRoot } from "./real-path.ts";

/** Taken now, since `refused-looks.ts` replaces them by others, which ask here. */
const { lstatSync, readFileSync, readlinkSync } = fs;

/** Whether the folder is the root of another disk or share than the one with the program's data. */
export type IsOtherDisk = (folder: string) => boolean;

const MOST_LINKS = 40;

/**
 * The root of the other disk to which the path leads, also through links. Undefined on the disk with the data. `plain`
 * collects what is no link, for several paths in a row.
 */
export function findOtherDisk(
  path: string,
  isOtherDisk: IsOtherDisk,
  plain: Set<string> = new Set(),
  linksLeft = MOST_LINKS,
): string | undefined {
  const whole = resolve(path);
  let place = parse(whole).root;
  const names = whole.slice(place.length).split(sep).filter(Boolean);
  if (isOtherDisk(place)) return findInnermost(place, names, isOtherDisk);
  for (const [index, name] of names.entries()) {
    // Faster than `join`: a page may ask about a thousand files.
    const next = place.endsWith(sep) ? place + name : place + sep + name;
    if (!plain.has(next)) {
      const rest = names.slice(index + 1);
      if (isOtherDisk(next)) return findInnermost(next, rest, isOtherDisk);
      const target = targetOf(next);
      if (target !== undefined) {
        const led = join(resolve(place, target), ...rest);
        return linksLeft > 0 ? findOtherDisk(led, isOtherDisk, plain, linksLeft - 1) : undefined;
      }
      plain.add(next);
    }
    place = next;
  }
  return undefined;
}

/** A share may be connected inside another disk. */
function findInnermost(disk: string, names: readonly string[], isOtherDisk: IsOtherDisk): string {
  const folders = names.map((_name, index) => join(disk, ...names.slice(0, index + 1)));
  return folders.findLast(isOtherDisk) ?? disk;
}

function targetOf(path: string): string | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(path) : undefined;
  } catch {
    return undefined;
  }
}

/** "C:\" or "\\server\share\" */
const WINDOWS_DISK = /^(?:[a-z]:|\\\\[^\\]+\\[^\\]+)\\/i;

/** `data` is the folder with the program's data. Ask anew before each look, since a share may have been connected. */
export function recognizeOtherDisks(
  data: string,
  platform = process.platform,
  readMounts = readLinuxMounts,
): IsOtherDisk {
  if (platform === "linux") {
    const { disks, parents } = listOtherMounts(readMounts(), data);
    return (folder) => disks.has(folder) || parents.has(dirname(folder));
  }
  if (platform === "win32") {
    const diskOf = (folder: string) => WINDOWS_DISK.exec(folder)?.[0].toLowerCase();
    return (folder) => diskOf(folder) === folder.toLowerCase() && diskOf(folder) !== diskOf(data);
  }
  return (folder) => dirname(folder) === "/Volumes" && !isPathWithinRoot(data, folder);
}

function readLinuxMounts(): string {
  try {
    return readFileSync("/proc/self/mountinfo", "utf8");
  } catch {
    return "";
  }
}

/** What the system holds in its own memory always answers. */
const IN_MEMORY = ["tmpfs", "devtmpfs", "devpts", "proc", "sysfs"];
/** The desktop GNOME shows each share as a folder in this one. */
const HOLDS_SHARES = "fuse.gvfsd-fuse";

function listOtherMounts(text: string, data: string): { disks: Set<string>; parents: Set<string> } {
  const mounts = new Map<string, { device: string; type: string }>();
  for (const line of text.trim().split("\n")) {
    // "ID PARENT DEVICE ROOT FOLDER OPTIONS … - TYPE SOURCE …". Of several mounts on one folder, the last one counts.
    const [, , device = "", , folder = ""] = line.split(" ");
    const [, type = ""] = / - (\S+)/.exec(line) ?? [];
    const path = folder.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)));
    mounts.set(path, { device, type });
  }
  let own = data;
  while (!mounts.has(own) && dirname(own) !== own) own = dirname(own);
  // Without the system's own disk, nothing would work at all.
  const always = ["/", own].map((folder) => mounts.get(folder)?.device);
  const others = [...mounts].filter(([, { device, type }]) => !always.includes(device) && !IN_MEMORY.includes(type));
  const parents = others.filter(([, { type }]) => type === HOLDS_SHARES);
  return { disks: new Set(others.map(([folder]) => folder)), parents: new Set(parents.map(([folder]) => folder)) };
}
