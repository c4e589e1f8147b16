// A phone's browser, and a proxy in front of the phone's port, as some people use it.
import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { chromium, type Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { findBrowser } from "../../src/host/browser/find.ts";

/** Returns a function that opens an address on a new phone. All phones are closed at the end of the test. */
export async function launchPhones(): Promise<(address: string) => Promise<Page>> {
  const browser = await chromium.launch({ executablePath: findBrowser()!, chromiumSandbox: process.getuid?.() !== 0 });
  onTestFinished(() => browser.close());
  return async (address) => {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });
    await page.goto(address);
    return page;
  };
}

/** Makes the address available with another host name and port. */
export async function forward(address: string): Promise<string> {
  const url = new URL(address);
  const port = Number(url.port);
  const proxy = createServer((outer) => {
    const inner = connect(port, "127.0.0.1");
    outer.on("error", () => inner.destroy()).pipe(inner);
    inner.on("error", () => outer.destroy()).pipe(outer);
  }).listen(0, "127.0.0.1");
  await once(proxy, "listening");
  onTestFinished(() => void proxy.close());
  url.host = `phone.localhost:${(proxy.address() as AddressInfo).port}`;
  return url.href;
}
