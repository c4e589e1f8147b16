import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { tellFailedStart } from "./failed-start.ts";

// So it is in an installed build whose packages could not be linked.
vi.mock("../../src/main/lib/storage/write-failure.ts", () => {
  throw new Error("Cannot find package '@velmora/shared'");
});

test("tells what is wrong with the data folder before an installed build has its packages", async () => {
  const place = mkdtempSync(join(tmpdir(), "velmora-test-"));
  const print = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    rmSync(place, { recursive: true, force: true });
  });
  const root = join(place, "data");
  writeFileSync(root, "");
  vi.stubEnv("VELMORA_PERSONAL_TEST_HOME", root);
  await tellFailedStart(new Error("The packages could not be linked."), { inWindow: false });
  expect(print.mock.lastCall![0]).toMatch(/^EEXIST.*\n数据文件夹：.*data\n/);
});
