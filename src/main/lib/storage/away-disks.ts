// Knows which disks and shares don't answer. A look at one could hold the whole program, and can't be taken back. So
// another process looks first, and while a disk is away, each look at it fails at once.
import { statSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { shareWork } from "@velmora/shared/utils/share-work.ts";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { Emitter } from "../../../host/emitter.ts";
import { getCurrentDataPaths } from "./config-paths.ts";
import { lookAtDisk } from "./look-at-disk.ts";
import { findOtherDisk, type IsOtherDisk, recognizeOtherDisks } from "./other-disks.ts";
import { refuseLooks } from "./refused-looks.ts";

/**
 * So long a disk may be silent until work that needs it fails. A share whose disks sleep, or whose network connects
 * again, needs some seconds. Looks there are refused much earlier (`SILENT_MS`).
 */
const PATIENCE_MS = 30_000;
/** How soon a disk is looked at again that has refused after a silence: it may have been connected just then. */
const PAUSE_MS = 1000;
/** How long it takes at most until a disk that is away is looked at again. */
const LONGEST_ROUND_MS = 20_000;
/** Who asks about a disk that has refused waits so long at most for another answer: it may just have been connected. */
const SHORT_MS = 500;
/** So long it is remembered where the disks are, since many paths mostly come at once. */
const KNOWN_FOR_MS = 50;

export interface AwayDisks {
  /**
   * Call this right before looking at places that the person has chosen, or a command has named. The disk with the
   * program's data is never asked.
   */
  ask(paths: readonly string[]): Promise<void>;
  /** Whether looks at the path fail, since its disk doesn't answer. */
  isAway(path: string): boolean;
  /**
   * If the path's disk has only just fallen silent, ends when it answers or has been silent for long. Undefined if there
   * is nothing to wait for.
   */
  whileSilent(path: string): Promise<void> | undefined;
  /** Called when a disk answers for the first time, or again. `holds` tells which paths lie there. */
  onThere(listener: (holds: (path: string) => boolean) => void): () => void;
}

export function createAwayDisks(
  look = lookAtDisk,
  recognize = () => recognizeOtherDisks(getCurrentDataPaths().root),
): AwayDisks {
  /** With a function that hastens the next look, and waits for it. */
  const away = new Map<string, () => Promise<void> | undefined>();
  const silences = new Map<string, Promise<void>>();
  const there = new Set<string>();
  const looks = new Map<string, Promise<void>>();
  const events = new Emitter<{ there: (holds: (path: string) => boolean) => void }>();
  let isOther: IsOtherDisk = () => false;
  const plain = new Set<string>();
  let knownSince = Number.NEGATIVE_INFINITY;
  let allowLooks = () => {};

  function findDisk(path: string): string | undefined {
    if (performance.now() - knownSince > KNOWN_FOR_MS) {
      isOther = recognize();
      plain.clear();
      knownSince = performance.now();
      for (const disk of there) if (!isOther(disk)) there.delete(disk);
    }
    return findOtherDisk(path, (folder) => away.has(folder) || isOther(folder), plain);
  }

  function isAway(path: string): boolean {
    return away.size > 0 && away.has(findDisk(path) ?? "");
  }

  function noteThere(disk: string): void {
    if (there.has(disk)) return;
    there.add(disk);
    events.emit("there", (path) => findDisk(path) === disk);
  }

  async function check(disk: string): Promise<void> {
    const silent = Promise.withResolvers<"silent">();
    const end = performance.now() + PATIENCE_MS;
    const answer = look(disk, PATIENCE_MS, () => silent.resolve("silent"));
    const first = await Promise.race([answer, silent.promise]);
    if (first === true) return noteThere(disk);
    console.warn("[文件夹] 暂时连不上:", disk);
    there.delete(disk);
    if (away.size === 0) allowLooks = refuseLooks((path) => (isAway(path) ? new DiskAwayError(path) : undefined));
    away.set(disk, () => undefined);
    if (first === "silent") {
      const silence = endSilence(disk, answer, end);
      silences.set(disk, silence);
      void silence.then(() => silences.delete(disk));
    } else void waitFor(disk);
  }

  async function endSilence(disk: string, answer: Promise<boolean>, end: number): Promise<void> {
    let isThere = await answer;
    while (!isThere && performance.now() + PAUSE_MS < end) {
      await pause(PAUSE_MS, undefined, { ref: false });
      isThere = await look(disk, end - performance.now());
    }
    if (isThere) noteBack(disk);
    else void waitFor(disk);
  }

  async function waitFor(disk: string): Promise<void> {
    let looked = Promise.withResolvers<void>();
    for (let round = 1000; ; round = Math.min(2 * round, LONGEST_ROUND_MS)) {
      const over = pause(round, undefined, { ref: false });
      away.set(disk, () => undefined);
      const isThere = await look(disk, round);
      looked.resolve();
      if (isThere) break;
      // If it has answered with an error, there is time left.
      looked = Promise.withResolvers();
      const { promise: hastened, resolve: hasten } = Promise.withResolvers<void>();
      away.set(disk, () => {
        hasten();
        return looked.promise;
      });
      await Promise.race([hastened, over]);
    }
    noteBack(disk);
  }

  function noteBack(disk: string): void {
    away.delete(disk);
    if (away.size === 0) allowLooks();
    console.log("[文件夹] 又能连上了:", disk);
    noteThere(disk);
  }

  return {
    async ask(paths) {
      const disks = new Set(paths.flatMap((path) => findDisk(path) ?? []));
      await Promise.all(
        [...disks].map((disk) => {
          const hasten = away.get(disk);
          if (!hasten) return shareWork(looks, disk, () => check(disk));
          return Promise.race([hasten(), pause(SHORT_MS, undefined, { ref: false })]);
        }),
      );
    },
    isAway,
    whileSilent: (path) => (silences.size > 0 ? silences.get(findDisk(path) ?? "") : undefined),
    onThere: (listener) => events.on("there", listener),
  };
}

export class DiskAwayError extends Error {
  readonly code = "EHOSTDOWN";

  constructor(path: string) {
    super(`暂时连不上这个文件夹：${path}`);
  }
}

export const awayDisks = createAwayDisks();

/** Call this before another thread or program looks at the path, where nothing refuses that. Fails if its disk is away. */
export async function requireDisk(path: string): Promise<void> {
  await awayDisks.ask([path]);
  if (awayDisks.isAway(path)) throw new DiskAwayError(path);
}

/**
 * For work that somebody has asked for: before the paths are looked at, also waits for disks that only need some seconds.
 * `onWait` gets a path as long as it is waited for.
 */
export async function awaitDisks(paths: readonly string[], onWait?: (path: string | undefined) => void): Promise<void> {
  await awayDisks.ask(paths);
  const silent = paths.find((path) => awayDisks.whileSilent(path));
  if (!silent) return;
  onWait?.(silent);
  await Promise.all(paths.map(awayDisks.whileSilent));
  onWait?.(undefined);
}

/** Whether this error of a look means that there is nothing. With all others, it may still be there. */
export const meansGone = (error: unknown): boolean => ["ENOENT", "ENOTDIR"].includes(fsErrorCode(error) ?? "");

export function isGone(path: string): boolean {
  try {
    statSync(path);
    return false;
  } catch (error) {
    return meansGone(error);
  }
}
