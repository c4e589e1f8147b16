// Takes a picture of the visible part of a page. If it isn't valid, the agent gets an error, since the model's service
// would refuse it.
import { isValidImageBytes } from "../media/image-content-validation.ts";
import { makeReady } from "./cdp.ts";
import type { AgentCall, Browser } from "./model.ts";
import { inAgentTab } from "./queue.ts";
import { trace } from "./state.ts";
import { DEFAULT_TIMEOUT_MS, throwIfBrowserOperationAborted, withBrowserCdpTimeout } from "./time-limits.ts";

const MAX_SCREENSHOT_BYTES = 3 * 1024 * 1024;
const NO_LAYOUT = "：浏览器页面尚未完成可捕获布局";

const FAULTS: readonly [name: string, reason: string, applies: (png: Buffer) => boolean][] = [
  ["截图为空", NO_LAYOUT, (png) => png.length === 0],
  // The first part of a PNG contains its width and height.
  ["截图尺寸无效", NO_LAYOUT, (png) => png.length >= 24 && png.readUInt32BE(16) * png.readUInt32BE(20) === 0],
  ["截图 PNG 数据无效", "", (png) => !isValidImageBytes("image/png", png)],
];

export async function screenshot(browser: Browser, sessionId: string, call: AgentCall = {}) {
  return inAgentTab(browser, sessionId, call, async ({ tab, signal }) => {
    makeReady(tab);
    const capture = () => tab.view.capture();
    const png = Buffer.from(await withBrowserCdpTimeout(capture, "Page.captureScreenshot", DEFAULT_TIMEOUT_MS, signal));
    throwIfBrowserOperationAborted(signal);
    for (const [name, reason, applies] of FAULTS) {
      if (!applies(png)) continue;
      trace(tab, "screenshot", `${name}，已拒绝返回无效图片`, "failed");
      throw new Error(`${name}${reason}，请稍后重试或改用 BrowserObserve。`);
    }
    if (png.length > MAX_SCREENSHOT_BYTES) throw new Error("截图过大，请缩小页面或改用 BrowserObserve。");
    trace(tab, "screenshot", "截取当前页面");
    return { tabId: tab.tabId, url: tab.state.url, mimeType: "image/png", base64: png.toString("base64") };
  });
}
