import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { buildOAuthNoProxy } from "./oauth-proxy.ts";
import { createManagedProxyFetch, getFetchFn } from "./proxy-fetch.ts";
import { runWithPiRequestProxyScope } from "./request-proxy.ts";
import { startProxy, startTarget, type TestServer } from "./test-proxy-server.ts";

let first: TestServer;
let second: TestServer;
let target: TestServer;

beforeAll(async () => {
  [first, second, target] = await Promise.all([startProxy(), startProxy(), startTarget()]);
});

beforeEach(() => {
  for (const server of [first, second, target]) server.seen.length = 0;
});

afterAll(() => Promise.all([first, second, target].map((server) => server.close())));

const ask = async (path: string) => (await fetch(`http://${target.address}/${path}`)).text();

test("operations at the same time never share a route", async () => {
  const run = (name: string, proxyUrl?: string) =>
    runWithPiRequestProxyScope({ proxyUrl, noProxy: "" }, async () => {
      for (const step of [1, 2, 3]) {
        await pause(step);
        await ask(`${name}-${step}`);
      }
    });
  await Promise.all([run("a", first.address), run("b", ` http://${second.address} `), run("direct")]);
  const through = (name: string) => [1, 2, 3].map((step) => `GET http://${target.address}/${name}-${step}`);
  expect(first.seen).toEqual(through("a"));
  expect(second.seen).toEqual(through("b"));
  expect(target.seen).toHaveLength(9);
  await ask("afterwards");
  expect([first, second].map((proxy) => proxy.seen.length)).toEqual([3, 3]);
});

test("a file arrives whole, and the proxy gets the user name and the password", async () => {
  const bytes = new Uint8Array(300_000).fill(7);
  const form = new FormData();
  form.append("file", new File([bytes], "picture.png"));
  const request = new Request(`http://${target.address}/upload`, { method: "POST", body: form });
  const answer = await getFetchFn(`us%40er:pa@${first.address}`)(request);
  expect(Number(await answer.text())).toBeGreaterThan(bytes.length);
  expect(first.headers["proxy-authorization"]).toBe(`Basic ${Buffer.from("us@er:pa").toString("base64")}`);
  expect(target.headers["content-type"]).toContain("multipart/form-data");
});

test("an encrypted address is reached through a tunnel", async () => {
  const { fetch: fetchThrough, close } = createManagedProxyFetch(first.address);
  await expect(fetchThrough(`https://${target.address}/`)).rejects.toThrow();
  expect(first.seen).toEqual([`CONNECT ${target.address}`]);
  await close();
  await expect(fetchThrough(`http://${target.address}/`)).rejects.toThrow();
});

test("hosts of the list are asked directly", async () => {
  await runWithPiRequestProxyScope({ proxyUrl: first.address, noProxy: buildOAuthNoProxy("") }, () => ask("login"));
  expect([first.seen.length, target.seen.length]).toEqual([0, 1]);
  expect(buildOAuthNoProxy("a.test, ,a.test")).toBe("a.test,localhost,127.0.0.1,[::1]");
  expect(buildOAuthNoProxy("*")).toBe("*");
});

test("a silent server ends the request after the idle time, and 0 allows any silence", async () => {
  const slow = await startTarget(1500);
  const wait = (httpIdleTimeoutMs: number) =>
    runWithPiRequestProxyScope({ proxyUrl: first.address, noProxy: "", httpIdleTimeoutMs }, async () =>
      (await fetch(`http://${slow.address}/`)).text(),
    );
  const results = await Promise.allSettled([wait(100), wait(0), wait(-1)]);
  expect(results.map((result) => result.status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
  await slow.close();
});
