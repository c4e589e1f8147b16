import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createFakeHost } from "../../../host/fake/fake-host.ts";
import type { FakeView } from "../../../host/fake/fake-partitions.ts";
import { updateSettings } from "../settings/settings-service.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { buildBrowserTools } from "./browser-tools.ts";
import { ManagedBrowser } from "./managed-browser.ts";

let root: string;
let remove: () => void;
let browser: ManagedBrowser;
let views: FakeView[];
let use: (name: string, args?: Record<string, unknown>) => Promise<string>;

beforeEach(async () => {
  ({ root, remove } = useTestDataRoot());
  const host = createFakeHost();
  ({ views } = await host.partitions());
  browser = new ManagedBrowser({ host, getMainWindow: host.windows.first });
  const context = {
    sessionId: "a",
    agentCwd: root,
    allowedRoots: [root],
    permissionMode: "bypassPermissions",
  } as const;
  const tools = buildBrowserTools(context, browser);
  use = async (name, args = {}) => {
    const { content } = await tools.find((tool) => tool.name === name)!.execute("1", args);
    return content.map((part) => (part.type === "text" ? part.text : "")).join("");
  };
});

afterEach(() => {
  browser.dispose();
  remove();
});

test("the agent's use of the browser, from the person's consent to a saved picture", async () => {
  await expect(use("BrowserNavigate", { url: "https://a.test" })).rejects.toThrow(/风险告知，面板正在询问.*WebSearch/);
  updateSettings({ browserRiskDisclaimerVersion: 1 });

  // Each answer contains only its own step, and describes the agent's tab, whichever one the person is looking at.
  const first = await use("BrowserNavigate", { url: "https://a.test" });
  for (let step = 0; step < 15; step++) await use("BrowserPress", { key: "Tab" });
  const last = JSON.parse(await use("BrowserPress", { key: "Tab" }));
  expect(last).toMatchObject({ url: "https://a.test/", activity: { summary: "按下 Tab" } });
  expect(JSON.stringify(last).length).toBeLessThan(first.length + 100);
  expect(JSON.parse(await use("BrowserListTabs")).trace.length).toBeGreaterThan(15);

  const png = await sharp({ create: { width: 2, height: 2, channels: 3, background: "red" } })
    .png()
    .toBuffer();
  views[0]!.answer = () => ({ png });
  await expect(use("BrowserScreenshot", { path: "a.jpg" })).rejects.toThrow(".png 结尾");
  const file = join(root, "图/首页.png");
  expect(await use("BrowserScreenshot", { path: "图/首页.png" })).toContain(`已保存到 ${file}`);
  expect(readFileSync(file)).toEqual(png);
  expect(existsSync(join(root, "a.jpg"))).toBe(false);
});
