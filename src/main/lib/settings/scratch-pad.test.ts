import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getScratchPadPath } from "../storage/config-paths.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { createScratchPad } from "./scratch-pad.ts";

let data: ReturnType<typeof useTestDataRoot>;
beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  data = useTestDataRoot();
});
afterEach(() => {
  vi.restoreAllMocks();
  data.remove();
});

test("notes that can't be read are an error, and nothing is written over them", () => {
  const pad = createScratchPad();
  expect(pad.load()).toBe("");
  expect(pad.save("买牛奶")).toBe(true);
  expect(pad.load()).toBe("买牛奶");

  const path = getScratchPadPath();
  rmSync(path);
  mkdirSync(path);
  expect(() => pad.load()).toThrow("便签内容无法读取");
  rmSync(path, { recursive: true });
  writeFileSync(path, "旧内容");
  expect(pad.save("")).toBe(false);
  expect(pad.saveFinally("")).toBe(false);
  expect(pad.load()).toBe("旧内容");
  expect(pad.save("新内容")).toBe(true);
});

test("a save that was still on its way doesn't undo the last one of a closing page", () => {
  let now = 1000;
  const pad = createScratchPad(() => now);
  pad.saveFinally("最后");
  expect(pad.save("之前", 999)).toBe(true);
  expect(readFileSync(getScratchPadPath(), "utf8")).toBe("最后");
  now += 5;
  pad.save("窗口没有关", now);
  expect(pad.load()).toBe("窗口没有关");

  now += 5;
  mkdirSync(`${getScratchPadPath()}.tmp`);
  expect(pad.saveFinally("写不进去")).toBe(false);
  rmSync(`${getScratchPadPath()}.tmp`, { recursive: true });
  pad.save("稍早一点", now - 1);
  expect(pad.load()).toBe("稍早一点");
});

test("takes ranges of the stored text for a new one, and refuses those that were meant for another", () => {
  const pad = createScratchPad();
  pad.save("前[图片]后");
  expect(pad.save({ baseLength: 6, pieces: ["更前", [1, 5], "更后"] })).toBe(true);
  expect(pad.save({ baseLength: 6, pieces: [[1, 5]] })).toBe(false);
  expect(pad.load()).toBe("更前[图片]更后");
});

test("a text that another program has written isn't replaced before it was loaded", () => {
  const pad = createScratchPad();
  pad.save("我的");
  writeFileSync(getScratchPadPath(), "别人的");
  expect(pad.save("我的，更多")).toBe(false);
  expect(pad.load()).toBe("别人的");
  expect(pad.save("两人的")).toBe(true);
});
