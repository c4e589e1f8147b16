import dns from "node:dns";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer as createProxy, createServer as createSite, type IncomingMessage } from "node:http";
import { type Agent, createServer, request } from "node:https";
import { type AddressInfo, createServer as createSocksProxy, type Socket } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import zlib from "node:zlib";
import { beforeEach, expect, type Mock, onTestFinished, test, vi } from "vitest";
import { createSelfSignedCertificate } from "../../../../tests/browser/certificate.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { startProxy, startTarget } from "./test-proxy-server.ts";

const system = vi.hoisted(() => ({ proxyUrl: "", questions: 0 }));
vi.mock("./system-proxy-detector.ts", () => ({
  async detectSystemProxy() {
    system.questions++;
    return { proxyUrl: system.proxyUrl };
  },
}));

const plainFetch = globalThis.fetch;
let data: ReturnType<typeof useTestDataRoot>;

/** Loads everything anew, as a process does that starts in this environment. */
async function startIn(environment: Record<string, string> = {}) {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  const network = await import("./network.ts");
  network.installNetwork();
  return network;
}

beforeEach(() => {
  for (const level of ["log", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  for (const name of ["HTTPS_PROXY", "HTTP_PROXY", "NO_PROXY"]) {
    vi.stubEnv(name, "");
    vi.stubEnv(name.toLowerCase(), "");
  }
  Object.assign(system, { proxyUrl: "", questions: 0 });
  vi.resetModules();
  data = useTestDataRoot();
  const trusted = getCACertificates("default");
  onTestFinished(() => {
    vi.unstubAllEnvs();
    globalThis.fetch = plainFetch;
    setDefaultCACertificates(trusted);
    data.remove();
  });
});

/** A server whose certificate only the system trusts. Its name is only known to proxies, unless it is "localhost". */
async function startOffice(host: string, statuses: (number | Promise<number>)[] = []) {
  const certificate = createSelfSignedCertificate(host);
  const list = join(data.root, "trusted.pem");
  writeFileSync(list, certificate.cert);
  vi.stubEnv("SSL_CERT_FILE", list);
  const received: string[] = [];
  const server = createServer(certificate, async (incoming, response) => {
    received.push(`${incoming.method} ${incoming.url} ${await text(incoming)}`.trim());
    const target = new URL(incoming.url!, "http://x").searchParams.get("to");
    const status = target ? 307 : ((await statuses.shift()) ?? 200);
    response.writeHead(status, target ? { location: target } : {}).end("answer");
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  return { origin: `https://${host}:${(server.address() as AddressInfo).port}`, received };
}

async function ask(address: string, agent: Agent | undefined): Promise<number | undefined> {
  const sent = request(address, { agent, method: "PUT" }).end();
  const [answer] = (await once(sent, "response")) as [IncomingMessage];
  return answer.resume().statusCode;
}

async function openProxy(options?: Parameters<typeof startProxy>[0]) {
  const proxy = await startProxy(options);
  onTestFinished(() => proxy.close());
  return proxy;
}

const streamed = (words: string): RequestInit => ({ method: "POST", body: new Blob([words]).stream(), duplex: "half" });

// Elsewhere, the system's list isn't a file.
test.runIf(process.platform === "linux")(
  "certificates that the system trusts count, and nothing is sent twice",
  async () => {
    const office = await startOffice("localhost");
    await startIn();
    const answers = await Promise.all(["a", "b"].map((words) => fetch(office.origin, streamed(words))));
    expect(await Promise.all(answers.map((answer) => answer.text()))).toEqual(["answer", "answer"]);
    // This one arrives, and then leads to a place that can't be reached.
    const moved = { method: "POST", body: "paid" };
    await expect(fetch(`${office.origin}/?to=https://nowhere.invalid`, moved)).rejects.toThrow("fetch failed");
    expect(office.received.toSorted()).toEqual(["POST / a", "POST / b", "POST /?to=https://nowhere.invalid paid"]);
    const { sayWhatBlocks } = await import("./network-failure.ts");
    const failure = await fetch(office.origin.replace("localhost", "127.0.0.1")).catch((error) => error);
    expect(sayWhatBlocks(failure, "office")).toContain("别的网站的证书");
  },
);

test.runIf(process.platform === "linux")(
  "the system's proxy is only asked for where nobody is reached, and kept",
  async () => {
    const office = await startOffice("office.invalid");
    const proxy = await openProxy();
    system.proxyUrl = `http://${proxy.address}`;
    const { hasReachedNobody } = await import("./network-failure.ts");
    await startIn();
    const { agentFor } = await import("./network-agent.ts");
    await expect(fetch("https://localhost:65000")).rejects.toThrow("fetch failed");
    await expect(fetch("http://office.invalid")).rejects.toThrow("fetch failed");
    expect(system.questions).toBe(0);

    for (const words of ["first", "second"]) expect((await fetch(office.origin, streamed(words))).status).toBe(200);
    const status = await ask(office.origin, agentFor(office.origin));
    expect([status, system.questions, office.received]).toEqual([200, 1, ["POST / first", "POST / second", "PUT /"]]);

    await proxy.close();
    const failure = await fetch(office.origin).catch((error) => error);
    // The direct way's own failure: that the proxy is closed explains nothing.
    expect([failure.cause.syscall, hasReachedNobody(failure)]).toEqual(["getaddrinfo", true]);
  },
);

test.runIf(process.platform === "linux")(
  "a provider that refuses this country is asked through the system's proxy",
  async () => {
    const late = Promise.withResolvers<number>();
    const office = await startOffice("office.invalid", [403, late.promise, 200, 200, 403]);
    const resolve = vi.spyOn(dns, "lookup") as unknown as Mock;
    resolve.mockImplementation((_name, _options, tell) => tell(null, [{ address: "127.0.0.1", family: 4 }]));
    onTestFinished(() => resolve.mockRestore());
    const proxy = await openProxy();
    system.proxyUrl = `http://${proxy.address}`;
    const { fetchFromProvider } = await startIn();
    const askProvider = async () => (await fetchFromProvider(office.origin, { method: "POST", body: "?" })).status;
    // One of them is refused when the other has already found the proxy.
    const both = [askProvider(), askProvider()];
    await Promise.race(both);
    late.resolve(403);
    expect([...(await Promise.all(both)), await askProvider(), system.questions]).toEqual([200, 200, 403, 2]);
  },
);

test.each<[environment: Record<string, string>, isUsed: boolean, questions: number, host?: string]>([
  [{ HTTPS_PROXY: "PROXY" }, true, 0],
  [{ https_proxy: "http://PROXY", HTTPS_PROXY: "http://127.0.0.1:1" }, true, 0],
  [{ HTTP_PROXY: "PROXY", NO_PROXY: "other.invalid" }, true, 0],
  [{ HTTPS_PROXY: "http://me:100%@PROXY" }, true, 0],
  [{ HTTPS_PROXY: "PROXY", NO_PROXY: "intra, .invalid" }, false, 0],
  [{ NO_PROXY: ".invalid" }, false, 0],
  [{ HTTPS_PROXY: "PROXY", NO_PROXY: "a,0.0.0.0/8" }, false, 0, "0.0.0.0"],
  [{ HTTPS_PROXY: "PROXY", NO_PROXY: "10.0.0.0/8,::" }, false, 0, "[::]"],
  // Nobody can use these, so they count as none.
  [{ HTTPS_PROXY: "socks4://PROXY" }, false, 1],
  [{ HTTPS_PROXY: ":::" }, false, 1],
])("the environment names the proxy: %j", async (environment, isUsed, questions, host = "office.invalid") => {
  const proxy = await openProxy();
  const named = Object.entries(environment).map(([name, value]) => [name, value.replace("PROXY", proxy.address)]);
  await startIn(Object.fromEntries(named));
  await expect(fetch(`https://${host}:65000`)).rejects.toThrow("fetch failed");
  expect(proxy.seen).toEqual(isUsed ? [`CONNECT ${host}:65000`] : []);
  expect(system.questions).toBe(questions);
});

test.each([undefined, "403 Forbidden", "501 Not Implemented", ""])(
  "an unencrypted request goes through a tunnel; the proxy refuses that: %s",
  async (refusal) => {
    const [proxy, target] = [await openProxy({ refusal }), await startTarget()];
    onTestFinished(() => target.close());
    await startIn({ HTTP_PROXY: proxy.address });
    const host = target.address.replace("127.0.0.1", "office.invalid");
    expect(await (await fetch(`http://${host}/`, streamed("words"))).text()).toBe("5");
    expect(proxy.seen).toEqual([`CONNECT ${host}`, ...(refusal === undefined ? [] : [`POST http://${host}/`])]);
  },
);

test("a SOCKS proxy gets the password as it is", async () => {
  const heard = Promise.withResolvers<string>();
  const proxy = createSocksProxy((socket) => {
    socket.once("data", () => {
      socket.once("data", (login) => heard.resolve(String(login))).write(Buffer.of(5, 2));
    });
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void proxy.close());
  await startIn({ HTTPS_PROXY: `socks5h://me:p%40s%3A@127.0.0.1:${(proxy.address() as AddressInfo).port}` });
  const asked = new AbortController();
  fetch("https://office.invalid", { signal: asked.signal }).catch(() => {});
  expect(await heard.promise).toBe("\x01\x02me\x04p@s:");
  asked.abort();
});

test("a request may stand in place of the options", async () => {
  const target = await startTarget();
  onTestFinished(() => target.close());
  await startIn();
  const request = new Request("http://office.invalid", { method: "PUT", headers: { "x-for": "you" }, body: "words" });
  expect(await (await fetch(`http://${target.address}/there`, request)).text()).toBe("5");
  expect([target.seen, target.headers["x-for"]]).toEqual([["PUT /there"], "you"]);
});

test.each([407, 401])("a proxy that wants a password (%d), and an untrusted root, are told at once", async (status) => {
  const proxy = createProxy().on("connect", async (_request, socket: Socket) => {
    socket.on("error", () => {}).write(`HTTP/1.1 ${status} Password\r\n\r\n`);
    await pause(20);
    socket.resetAndDestroy();
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void proxy.close());
  const { sayWhatBlocks } = await import("./network-failure.ts");
  const office = await startOffice("localhost");
  vi.stubEnv("SSL_CERT_FILE", join(data.root, "none.pem"));
  await startIn({ HTTPS_PROXY: `127.0.0.1:${(proxy.address() as AddressInfo).port}` });
  const reasonOf = (address: string) => fetch(address).catch((error) => sayWhatBlocks(error, "office"));
  expect(await reasonOf("https://office.invalid")).toContain("用户名和密码（407）");
  expect(await reasonOf(office.origin)).toMatch(/不信任 office 的证书.*请在浏览器里登录.*根证书/);
  expect(await reasonOf("https://localhost:65000")).toBeUndefined();
  const { agentFor } = await import("./network-agent.ts");
  const refusal = await ask("https://office.invalid", agentFor("https://office.invalid")).catch((error) => error);
  expect(sayWhatBlocks(refusal)).toContain("用户名和密码（407）");
  // An error of the connection that nobody heard would end this test.
  await pause(100);
});

test("where Node's decoder for Brotli is unsafe, no answer reaches it, with and without a proxy", async () => {
  const { versions } = process;
  Object.defineProperty(process, "versions", { value: { ...versions, brotli: "1.2.0" } });
  const decoder = vi.spyOn(zlib, "createBrotliDecompress");
  const asked: unknown[] = [];
  const site = createSite((incoming, response) => {
    asked.push(incoming.headers["accept-encoding"]);
    const isForced = incoming.url === "/forced";
    response.setHeader("content-encoding", isForced ? "BR" : "gzip");
    response.end(isForced ? zlib.brotliCompressSync("answer") : zlib.gzipSync("answer"));
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    Object.defineProperty(process, "versions", { value: versions });
    site.close().closeAllConnections();
  });
  const proxy = await openProxy();
  await startIn({ HTTP_PROXY: proxy.address });
  const headers = { "Accept-Encoding": "br;q=1, gzip;q=0.5" };
  for (const host of ["127.0.0.1", "office.invalid"]) {
    const address = `http://${host}:${(site.address() as AddressInfo).port}`;
    expect(await (await fetch(address, { headers })).text()).toBe("answer");
    await expect(fetch(`${address}/forced`).then((answer) => answer.text())).rejects.toThrow();
  }
  expect(asked.map((codings) => String(codings).replaceAll(" ", ""))).toEqual(
    Array(2).fill(["gzip;q=0.5", "gzip,deflate"]).flat(),
  );
  expect(proxy.seen).toHaveLength(1);
  expect(decoder).not.toHaveBeenCalled();
});
