// Finds out which files no longer exist, without holding the core: on a hard disk, the first look at each takes 10 ms.
import { lstat, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { awayDisks, meansGone } from "./away-disks.ts";
import { getCurrentDataPaths } from "./config-paths.ts";
import { recognizeOtherDisks } from "./other-disks.ts";

/** Where Linux connects a stick, in a folder that is only there with it. */
const STICK = /^\/(?:run\/)?media\/[^/]+\/[^/]+/;

/**
 * Looks at one after the other, since others may have more urgent work for the disk. What lies on a disk that doesn't
 * answer, or isn't connected, isn't gone.
 */
export async function findGone(paths: Iterable<string>): Promise<Set<string>> {
  const isOtherDisk = recognizeOtherDisks(getCurrentDataPaths().root);
  const there = new Set<string>();
  const gone = new Set<string>();
  for (const path of new Set(paths)) {
    try {
      // To learn which disk to ask, the core looks at all folders on the way itself. So each gets its first look here.
      for (const place of wayTo(path)) {
        if (there.has(place)) continue;
        const known = isOtherDisk(place) ? place : dirname(place);
        // Thousands of files may lie on a share that is away, where each look fails at once.
        if (!awayDisks.isAway(known)) await awayDisks.ask([known]);
        await lstat(place);
        there.add(place);
      }
      // It may be a link.
      await awayDisks.ask([path]);
      await stat(path);
    } catch (error) {
      const stick = STICK.exec(path)?.[0];
      if (meansGone(error) && (!stick || there.has(stick))) gone.add(path);
    }
  }
  return gone;
}

/** The path with all folders above it, from the top. */
function wayTo(path: string): string[] {
  const folder = dirname(path);
  return folder === path ? [path] : [...wayTo(folder), path];
}
