// Takes pictures of documents in an invisible browser with a temporary profile. Its pages can't send requests, reach
// the application's pages, or open other documents.
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser, NO_BROWSER } from "./browser/find.ts";
import type { Params, ProtocolClient } from "./browser/pipe.ts";
import { type BrowserProcess, startBrowser } from "./browser/process.ts";
import type { Capture, CapturedPage } from "./host.ts";
import { APP_HOST, FILE_HOST_ENDING } from "./server/origins.ts";

const RESOURCE_PATIENCE_MS = 5000;
/** Low, so that a short document isn't made as high as the window. */
const VIEW_HEIGHT = 100;

const MEASURE = `(async () => {
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
  if (document.readyState === "loading") await new Promise((resolve) => addEventListener("DOMContentLoaded", resolve));
  const pictures = [...document.images].map((image) => Object.assign(image, { loading: "eager" }).decode());
  await Promise.race([Promise.allSettled([document.fonts.ready, ...pictures]), pause(${RESOURCE_PATIENCE_MS})]);
  await pause(100);
  const { body, documentElement } = document;
  return Math.ceil(Math.max(...[body, documentElement].flatMap((box) => [box.scrollHeight, box.offsetHeight])));
})()`;

/** `port` is that of the server of local files. */
export function createCapture(port: number): Capture {
  let running: { browser: BrowserProcess; profileFolder: string } | undefined;

  function start(): NonNullable<typeof running> {
    const program = findBrowser();
    if (!program) throw new Error(NO_BROWSER);
    const profileFolder = mkdtempSync(join(tmpdir(), "velmora-capture-"));
    const hosts = [`*${FILE_HOST_ENDING} 127.0.0.1:${port}`, `${APP_HOST} ~NOTFOUND`];
    return { profileFolder, browser: startBrowser({ program, profileFolder, hosts, headless: true, openPort: false }) };
  }

  async function end(): Promise<void> {
    if (!running) return;
    const { browser, profileFolder } = running;
    running = undefined;
    await browser.end();
    await rm(profileFolder, { recursive: true, force: true, maxRetries: 3 }).catch((error) =>
      console.warn("[host] the profile of the capturing browser stays behind:", error),
    );
  }

  return {
    async open(url, width) {
      if (!running?.browser.client.isOpen) await end();
      running ??= start();
      return openPage(running.browser.client, url, width);
    },
    end,
  };
}

async function openPage(client: ProtocolClient, url: string, width: number): Promise<CapturedPage> {
  const { targetId } = await client.send("Target.createTarget", { url: "about:blank" });
  const sessionId = (await client.send("Target.attachToTarget", { targetId, flatten: true })).sessionId as string;
  const send = (method: string, params?: Params) => client.send(method, params, sessionId);
  const setScale = (deviceScaleFactor: number) =>
    send("Emulation.setDeviceMetricsOverride", { width, height: VIEW_HEIGHT, deviceScaleFactor, mobile: false });

  let documents = 0;
  const stopGuarding = client.on(
    "Fetch.requestPaused",
    ({ requestId }) => {
      const answer =
        documents++ === 0
          ? send("Fetch.continueRequest", { requestId })
          : send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      // The page may have been closed meanwhile.
      answer.catch(() => {});
    },
    sessionId,
  );
  async function close(): Promise<void> {
    stopGuarding();
    // Fails if the browser has ended, in which case the page is gone too.
    await client.send("Target.closeTarget", { targetId }).catch(() => {});
  }

  try {
    await send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
    await setScale(1);
    const { errorText } = await send("Page.navigate", { url });
    if (errorText) throw new Error(`The document to capture did not load: ${errorText}`);
    const { result } = await send("Runtime.evaluate", { expression: MEASURE, awaitPromise: true, returnByValue: true });
    return {
      height: Number((result as { value?: number }).value),
      async capture({ top, height, scale }) {
        await setScale(scale);
        const clip = { x: 0, y: top, width, height, scale: 1 };
        const { data } = await send("Page.captureScreenshot", { format: "png", clip, captureBeyondViewport: true });
        return Buffer.from(data as string, "base64");
      },
      [Symbol.asyncDispose]: close,
    };
  } catch (error) {
    await close();
    throw error;
  }
}
