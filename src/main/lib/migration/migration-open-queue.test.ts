import { expect, test } from "vitest";
import {
  consumePendingMigrationFile,
  findMigrationFileArg,
  queueMigrationFile,
  withPendingMigrationFile,
} from "./migration-open-queue.ts";

test("only a file of today's kinds is taken, and it survives a relaunch until the page has it", () => {
  const others = ["--x.velmora-personal-backup", "old.velmora-share", ".velmora-personal-backup"];
  const args = [...others, "new.VELMORA-PERSONAL-SHARE"];
  expect(findMigrationFileArg(args)).toBe(args[3]);

  const path = "/home/lin/new.VELMORA-PERSONAL-SHARE";
  expect([path, "/home/lin/old.velmora-share"].map(queueMigrationFile)).toEqual([true, false]);
  expect(withPendingMigrationFile(args)).toEqual([...others, path]);
  expect([consumePendingMigrationFile(), consumePendingMigrationFile()]).toEqual([path, null]);
  expect(withPendingMigrationFile(args)).toEqual(others);
});
