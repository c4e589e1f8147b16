// Puts a share that never answers in the place of a folder.
import { spawnSync } from "node:child_process";
import { closeSync, openSync } from "node:fs";

/**
 * Returns a function that brings the folder back. Undefined where this can't be done: it needs Linux, the device
 * "/dev/fuse", and the right to mount.
 */
export function silence(folder: string): (() => void) | undefined {
  let share: number;
  try {
    share = openSync("/dev/fuse", "r+");
  } catch {
    return undefined;
  }
  // Nobody reads the questions that arrive here.
  const options = "fd=3,rootmode=40000,user_id=0,group_id=0";
  const { status } = spawnSync("mount", ["-i", "-t", "fuse", "-o", options, "silent", folder], {
    stdio: ["ignore", "ignore", "ignore", share],
  });
  if (status !== 0) {
    closeSync(share);
    return undefined;
  }
  let isOver = false;
  return () => {
    if (isOver) return;
    isOver = true;
    spawnSync("umount", ["--lazy", folder]);
    // Whoever still waits for an answer gets an error.
    closeSync(share);
  };
}
