import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { tellFailedStart } from "./failed-start.ts";

// So it is in an installed build whose packages could not be linked.
vi.mock("../../src/main/lib/storage/write-failure.ts", () => {
  throw new Error("Cannot find package '@velmora/shared'");
});

function useDataFolder() {
  const place = mkdtempSync(join(tmpdir(), "velmora-test-"));
  const print = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    rmSync(place, { recursive: true, force: true });
  });
  const root = join(place, "data");
  vi.stubEnv("VELMORA_PERSONAL_TEST_HOME", root);
  return { root, told: () => print.mock.lastCall![0] };
}

test("tells what is wrong with the data folder before an installed build has its packages", async () => {
  const { root, told } = useDataFolder();
  writeFileSync(root, "");
  await tellFailedStart(new Error("The packages could not be linked."), { inWindow: false });
  expect(told()).toMatch(/^EEXIST.*\n数据文件夹：.*data\n/);
});

test("names the place that lacks a right if it isn't the data folder", async () => {
  const { root, told } = useDataFolder();
  mkdirSync(root);
  const cause = Object.assign(new Error("EACCES: permission denied"), {
    code: "EACCES",
    path: "/opt/velmora/packages",
  });
  await tellFailedStart(new Error("The packages could not be linked.", { cause }), { inWindow: false });
  expect(told()).toBe("Velmora 没有权限使用这个位置，请检查它的权限：\n/opt/velmora/packages");
});
