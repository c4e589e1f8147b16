import {
  existsSync,
  mkdtempSync,
  readFile,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  watch,
  writeFileSync,
} from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createAwayDisks, isGone } from "./away-disks.ts";

let folder: string;
let share: string;
/** Ends the present look at the share. */
let answer: (isThere: boolean) => void;
const look = vi.fn(
  (_disk: string, _limitMs: number, _onSilent?: () => void) => new Promise<boolean>((resolve) => (answer = resolve)),
);

beforeEach(() => {
  for (const method of ["log", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  folder = realpathSync(mkdtempSync(join(tmpdir(), "away-")));
  share = mkdtempSync(join(folder, "share-"));
  writeFileSync(join(share, "a.txt"), "");
  symlinkSync(share, join(folder, "link"));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test("while a share is away, each look there fails at once, however it is made, and nothing counts as deleted", async () => {
  const disks = createAwayDisks(look, () => (path) => path === share);
  const there = vi.fn();
  disks.onThere((holds) => there(holds(join(folder, "link/a.txt")), holds(folder)));
  const file = join(folder, "link/a.txt");
  await disks.ask([folder]);
  expect(look).not.toHaveBeenCalled();

  // Who asks at the same time waits for the same look.
  const asked = Promise.all([disks.ask([file]), disks.ask([share, folder])]);
  answer(false);
  await asked;
  expect(look).toHaveBeenCalledTimes(2);
  expect([disks.isAway(file), disks.isAway(folder), existsSync(file), isGone(file)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  const looks = [
    () => realpathSync(file),
    () => realpathSync.native(file),
    () => watch(share, () => {}),
    () => renameSync(join(folder, "none"), file),
    () => readdir(share),
    () => promisify(readFile)(file),
  ];
  for (const each of looks) await expect((async () => each())()).rejects.toMatchObject({ code: "EHOSTDOWN" });
  expect([existsSync(folder), isGone(join(folder, "none"))]).toEqual([true, true]);

  // Nobody waits for it any more.
  await disks.ask([file]);
  answer(false);
  await nextTurn();
  // But when it has refused, and is connected now, the next one who asks can use it.
  const retried = disks.ask([file]);
  await nextTurn();
  answer(true);
  await retried;
  expect(disks.isAway(file)).toBe(false);
  await vi.waitFor(() => expect(there.mock.calls).toEqual([[true, false]]));
  expect([disks.isAway(file), existsSync(file), await readdir(share)]).toEqual([false, true, ["a.txt"]]);
});

test("what a window asks for gives up a silent share early, but work waits on until it answers", async () => {
  const disks = createAwayDisks(look, () => (path) => path === share);
  const asked = disks.ask([share]);
  const [, , fallSilent] = look.mock.lastCall!;
  fallSilent!();
  await asked;
  await disks.ask([share]);
  expect(disks.isAway(share)).toBe(true);

  const work = disks.whileSilent(join(share, "a.txt"));
  expect(disks.whileSilent(folder)).toBeUndefined();
  answer(true);
  await work;
  expect([disks.isAway(share), disks.whileSilent(share)]).toEqual([false, undefined]);
});
