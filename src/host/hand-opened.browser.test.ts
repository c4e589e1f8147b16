// The program without a display, in a browser that it has not started.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { get } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { findBrowser } from "./browser/find.ts";

const folder = mkdtempSync(join(tmpdir(), "velmora-by-hand-"));
const stateFile = join(folder, "start.json");
const { DISPLAY, WAYLAND_DISPLAY, ...env } = process.env;
let browser: Browser;
let program: ChildProcess;

function startProgram(): ChildProcess {
  const entry = join(import.meta.dirname, "fixtures/by-hand.ts");
  return spawn(process.execPath, [entry, folder], {
    env: { ...env, VELMORA_START_STATE: stateFile },
    stdio: ["ignore", "pipe", "inherit"],
  });
}

async function printedAddress({ stdout }: ChildProcess): Promise<string> {
  let text = "";
  for await (const piece of stdout!) {
    text += piece;
    const address = /http:\S+\n/.exec(text);
    if (address) return address[0].trim();
  }
  throw new Error(`The program printed no address: ${text}`);
}

/** Another person's request, which names a port of theirs. */
async function fetchAs(address: string, host: string, cookies: { name: string; value: string }[]): Promise<void> {
  const cookie = cookies.map(({ name, value }) => `${name}=${value}`).join("; ");
  const { port } = new URL(address);
  const request = get({ host: "127.0.0.1", port, path: "/empty.html", headers: { host, cookie } });
  const [reply] = await once(request, "response");
  reply.resume();
}

async function endProgram(): Promise<void> {
  program.kill("SIGKILL");
  await once(program, "exit");
}

beforeAll(async () => {
  writeFileSync(stateFile, "{}");
  program = startProgram();
  browser = await chromium.launch({ executablePath: findBrowser()!, chromiumSandbox: process.getuid?.() !== 0 });
});

afterAll(async () => {
  await browser.close();
  await endProgram();
  rmSync(folder, { recursive: true, force: true });
});

it("shows the window once to whoever has the address, and again after a relaunch without asking", async () => {
  const address = await printedAddress(program);
  const page = await browser.newPage();
  await page.goto(address);
  await page.waitForURL("**/empty.html");
  const answeringProcess = (): Promise<unknown> => page.evaluate("pageBridge.invoke('test:process', [])");
  expect(await answeringProcess()).toBe(program.pid);

  const stranger = await (await browser.newContext()).newPage();
  for (const path of [address, new URL("/empty.html", address).href]) {
    expect((await stranger.goto(path))?.status()).toBe(403);
  }

  // The cookie goes to every port of this name, so it may become known. Nobody is let in with it alone.
  const thief = await browser.newContext();
  await thief.addCookies(await page.context().cookies());
  const stolen = await thief.newPage();
  await stolen.goto(new URL("/empty.html", address).href);
  await stolen.getByText("此地址已经用过").waitFor();
  expect(await stolen.evaluate("typeof pageBridge")).toBe("undefined");
  const filePort = () => page.evaluate("pageBridge.invoke('test:file-address', [])");
  expect(await filePort()).toContain(`:${new URL(address).port}/`);
  await fetchAs(address, `${new URL(address).hostname}:1`, await page.context().cookies());
  expect(await filePort()).toContain(`:${new URL(address).port}/`);
  await page.reload();
  expect(await answeringProcess()).toBe(program.pid);

  // As after a sign-out: nobody need do anything.
  await endProgram();
  expect(await page.getByRole("dialog").innerText()).toBe("正在等待程序重新启动…");
  program = startProgram();
  await expect.poll(() => answeringProcess().catch(() => null), { timeout: 20_000 }).toBe(program.pid);

  // The browser's data and a forwarded port must still work after a restart of the program.
  await endProgram();
  writeFileSync(stateFile, "{}");
  program = startProgram();
  const newAddress = await printedAddress(program);
  expect(new URL(newAddress).host).toBe(new URL(address).host);

  // The old page still waits while the new address is being opened. It mustn't come in between, and an address whose
  // page never got connected can be opened again.
  await page.evaluate((url) => fetch(url, { redirect: "manual" }), newAddress);
  for (let asked = 0; asked < 2; asked++) await page.waitForResponse("**/.host/ready?*");
  await page.goto(newAddress);
  expect(await answeringProcess()).toBe(program.pid);
  expect((await (await browser.newPage()).goto(newAddress))?.status()).toBe(403);
});
