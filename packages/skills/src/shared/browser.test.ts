import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { withPage } from "./browser.ts";

vi.mock("../../../../src/host/browser/find.ts", () => ({ findBrowser: () => "browser" }));
vi.mock("../../../../src/host/browser/process.ts", () => ({
  startBrowser: () => ({ client: { send: () => new Promise(() => {}), on() {} }, end: async () => {} }),
}));

test("a page with large photos gets more than the minute after which others are given up", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-page-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "a.html");
  writeFileSync(file, '<img src="照片 1.jpg"><img src="照片 1.jpg"><img src="http://a.cn/b.jpg">');
  writeFileSync(join(folder, "照片 1.jpg"), "");
  truncateSync(join(folder, "照片 1.jpg"), 10_000_000);

  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const givenUp: string[] = [];
  for (const page of [{ html: "<script>while (true);</script>" }, { file }])
    withPage({ page, purpose: "" }, async () => {}).catch(({ message }) => givenUp.push(message));
  await vi.advanceTimersByTimeAsync(61_000);
  expect(givenUp).toEqual([expect.stringContaining("60 秒内没有排完版")]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(givenUp[1]).toContain("80 秒内没有排完版");
});
