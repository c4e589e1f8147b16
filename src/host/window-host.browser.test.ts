// The host in a real browser: what the core and its pages rely on.
import { cpSync, existsSync, mkdtempSync, readlinkSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { get } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { WebSocket } from "ws";
import { findBrowser } from "./browser/find.ts";
import { type FirstBrowser, startFirstBrowser } from "./first-browser.ts";
import type { HostWindow, Page } from "./host.ts";
import { createWindowParts, type WindowParts } from "./window-host.ts";

const fixtures = join(import.meta.dirname, "fixtures");
const folder = mkdtempSync(join(tmpdir(), "velmora-host-"));
const pagesFolder = join(folder, "pages");
cpSync(join(fixtures, "pages"), pagesFolder, { recursive: true });

const places = { folder, logFolder: folder, test: true };

function startHost(first?: FirstBrowser | null): Promise<WindowParts> {
  return createWindowParts({
    ...places,
    first,
    resourcesFolder: fixtures,
    pagesFolder,
    version: "0",
    packaged: false,
  });
}

async function openWindow(parts: WindowParts, url = "/empty.html"): Promise<HostWindow> {
  const window = await parts.windows.create({
    url,
    width: 800,
    height: 600,
    bridgeScript: join(fixtures, "bridge.js"),
  });
  await once(window, "ready");
  return window;
}

function once(source: HostWindow | Page, event: string): Promise<unknown> {
  const on = source.on.bind(source) as (event: string, listener: (value: unknown) => void) => unknown;
  return new Promise((resolve) => on(event, resolve));
}

let parts: WindowParts;
let window: HostWindow;

beforeAll(async () => {
  parts = await startHost(await startFirstBrowser(places));
  window = await openWindow(parts);
});

afterAll(async () => {
  await parts.browser.closePages();
  await parts.browser.end();
  rmSync(folder, { recursive: true, force: true });
});

describe("requests and events", () => {
  it("carry values and the number of arguments as they are", async () => {
    parts.channel.handle("test:echo", (from, ...args) => [from.window === window, args.length, ...args]);
    const reply = await window.page.run(`(async () => {
      const [own, count, absent, nothing, bytes, date] =
        await pageBridge.invoke("test:echo", [undefined, null, new Uint8Array([7]), new Date(5)]);
      return [own, count, absent === undefined, nothing === null, bytes[0], date.getTime()];
    })()`);
    expect(reply).toEqual([true, 4, true, true, 7, 5]);
  });

  it("fail with the channel's name and the error's kind and message", async () => {
    parts.channel.handle("test:fail", () => {
      throw new TypeError("没有这个文件");
    });
    parts.channel.handle("test:unsendable", () => () => 1);
    expect(() => parts.channel.handle("test:fail", () => 1)).toThrow("test:fail");
    const messages = await window.page.run(`Promise.all(["test:fail", "test:unsendable", "test:nobody"].map((name) =>
      pageBridge.invoke(name, []).catch((error) => error.message)))`);
    expect(messages).toEqual([
      "Error invoking remote method 'test:fail': TypeError: 没有这个文件",
      "Error invoking remote method 'test:unsendable': TypeError: An object could not be cloned.",
      "Error invoking remote method 'test:nobody': Error: No handler registered for 'test:nobody'",
    ]);
  });

  it("keep their order, in a burst and with large texts", async () => {
    const received: string[] = [];
    parts.channel.on("test:say", (_from, text) => received.push((text as string).slice(0, 5)));
    parts.channel.handle("test:burst", () => {
      for (let index = 0; index < 5000; index++) window.page.send("test:count", index, "x".repeat(200));
      return "after";
    });
    parts.channel.handle("test:length", (_from, text) => ({ length: (text as string).length, text }));
    const result = await window.page.run(`(async () => {
      const seen = [];
      pageBridge.on("test:count", (index) => seen.push(index));
      const reply = await pageBridge.invoke("test:burst", []);
      const inOrder = seen.every((value, index) => value === index);
      const large = "长".repeat(6_000_000);
      pageBridge.send("test:say", ["large" + large]);
      pageBridge.send("test:say", ["small"]);
      const back = await pageBridge.invoke("test:length", [large]);
      return [reply, seen.length, inOrder, back.length, back.text === large];
    })()`);
    expect(result).toEqual(["after", 5000, true, 6_000_000, true]);
    expect(received).toEqual(["large", "small"]);
  });

  it("bring a long list in parts, with other news in between", async () => {
    parts.channel.handle("test:list", async function* () {
      for (let item = 0; item < 5; item++) {
        yield [item];
        window.page.send("test:news", item);
        await pause(20);
      }
    });
    const result = await window.page.run(`(async () => {
      const heard = [];
      pageBridge.on("test:news", (item) => heard.push(item));
      return [await pageBridge.invoke("test:list", []), heard];
    })()`);
    expect(result).toEqual([
      [[0], [1], [2], [3], [4]],
      [0, 1, 2, 3, 4],
    ]);
  });

  it("wait for a page that reloads", async () => {
    window.page.reload();
    window.page.send("test:early", "news");
    await once(window.page, "loaded");
    // The fixture page keeps what it hears from its first moment on.
    await expect.poll(() => window.page.run("heard")).toEqual(["news"]);
  });

  it("come back by themselves after the connection was lost", async () => {
    parts.channel.handle("test:hello", () => "hello");
    const loaded = once(window.page, "loaded");
    await window.page.run(`(() => {
      WebSocket.prototype.send = function () { this.close(); };
      pageBridge.send("test:lost", []);
    })()`);
    await loaded;
    expect(await window.page.run('pageBridge.invoke("test:hello", [])')).toBe("hello");
  });
});

describe("a page that unloads", () => {
  it("saves a large text, however it goes", async () => {
    const saved: number[] = [];
    parts.channel.handleSync("test:save", (_from, text) => saved.push((text as string).length));
    const second = await openWindow(parts);
    const armed = `addEventListener("beforeunload", () => { answer = pageBridge.sendSync("test:save", "长".repeat(1_000_000)); })`;
    for (const leave of [
      () => second.page.reload(),
      () => second.page.run("void setTimeout(() => location.reload())"),
    ]) {
      await second.page.run(armed);
      void leave();
      await once(second.page, "loaded");
    }
    await second.page.run(armed);
    second.close();
    await once(second, "closed");
    expect(saved).toEqual([1_000_000, 1_000_000, 1_000_000]);
  });

  it("gets the answers to its last requests, and what follows from them still happens", async () => {
    const heard: unknown[] = [];
    const last = Promise.withResolvers<void>();
    parts.channel.handle("test:last", async (_from, said) => {
      await new Promise((resolve) => setTimeout(resolve, 50));
      heard.push(said);
      if (heard.length === 2) throw new Error("full");
      if (heard.length === 3) last.resolve();
      return `${said}!`;
    });
    const second = await openWindow(parts);
    await second.page.run(`document.documentElement.dataset.unsaved = ""`);
    await second.page.run(`addEventListener("beforeunload", async () => {
      const answer = await pageBridge.invoke("test:last", ["a"]);
      const failure = await pageBridge.invoke("test:last", [answer]).catch((error) => error.message);
      await pageBridge.invoke("test:last", [failure]);
    })`);
    second.close();
    await last.promise;
    expect(heard).toEqual(["a", "a!", expect.stringContaining("full")]);
  });

  it("stays when a listener holds the close", async () => {
    const second = await openWindow(parts);
    let asked = 0;
    second.on("close", (event) => {
      if (++asked === 1) event.preventDefault();
    });
    second.close();
    await expect.poll(() => asked).toBe(1);
    expect(await second.page.run("1 + 1")).toBe(2);
    second.close();
    await once(second, "closed");
    expect([asked, second.alive(), parts.windows.all().includes(second)]).toEqual([2, false, false]);
  });
});

it("opens a window while another one closes", async () => {
  const closing = await openWindow(parts);
  const closed = once(closing, "closed");
  closing.close();
  const next = await openWindow(parts);
  await closed;
  expect(await next.page.run("1 + 1")).toBe(2);
  next.destroy();
  await once(next, "closed");
});

describe("what others get", () => {
  it("is nothing, for frames inside the page", async () => {
    const result = await window.page.run(`(async () => {
      const ask = (attributes) => new Promise((resolve) => {
        addEventListener("message", ({ data }) => resolve(data), { once: true });
        const frame = document.createElement("iframe");
        Object.assign(frame, attributes);
        document.body.append(frame);
      });
      const script = "<script>parent.postMessage([typeof pageBridge, typeof __hostAsk], '*')<\\/script>";
      return [await ask({ srcdoc: script }), await ask({ srcdoc: script, sandbox: "allow-scripts" }), typeof __hostAsk];
    })()`);
    expect(result).toEqual([["undefined", "undefined"], ["undefined", "undefined"], "undefined"]);
  });

  it("is nothing, for a program that speaks to the port", async () => {
    const app = "velmora-app.localhost";
    const ask = (host: string): Promise<number | undefined> =>
      new Promise((resolve) => {
        get({ port: parts.port, path: "/empty.html", headers: { host } }, (answer) => {
          answer.resume();
          resolve(answer.statusCode);
        });
      });
    expect(await Promise.all([app, `${app}:${parts.port}`, `127.0.0.1:${parts.port}`].map(ask))).toEqual([
      403, 421, 421,
    ]);

    const connect = (origin: string): Promise<unknown> => {
      const socket = new WebSocket(`ws://127.0.0.1:${parts.port}/.host/socket`, { headers: { host: app, origin } });
      socket.on("open", () => socket.send("a guess"));
      return new Promise((resolve) => socket.on("close", resolve).on("error", (error) => resolve(error.message)));
    };
    expect(await connect(`http://${app}`)).toBe(4403);
    expect(await connect("http://other.localhost")).toContain("403");
  });
});

describe("local files", () => {
  it("have an origin of their own, with ranges and relative links", async () => {
    writeFileSync(join(folder, "part.js"), "window.part = 'loaded'");
    writeFileSync(
      join(folder, "my page.html"),
      `<script src="part.js"></script><script>
        let above; try { above = typeof parent.pageBridge } catch (error) { above = error.name }
        const socket = new WebSocket("ws://velmora-app.localhost/.host/socket");
        socket.onopen = socket.onerror = ({ type }) => parent.postMessage([part, typeof pageBridge, above, type], "*");
      </script>`,
    );
    const asked: unknown[] = [];
    parts.files.serve(async (address, use, isLed) => {
      const { pathname } = new URL(address);
      asked.push([use, isLed]);
      return { status: 200, file: join(folder, decodeURIComponent(pathname)) };
    });
    const address = parts.files.toPage("velmora-file://0f8b-token/my%20page.html");
    expect(parts.files.fromPage(address)).toBe("velmora-file://0f8b-token/my%20page.html");
    const result = await window.page.run(`(async () => {
      const frame = document.createElement("iframe");
      frame.src = ${JSON.stringify(address)};
      document.body.append(frame);
      const said = await new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data), { once: true }));
      const range = await fetch(new URL("part.js", frame.src), { headers: { Range: "bytes=7-10" } });
      return [...said, range.status, range.headers.get("Content-Range"), await range.text()];
    })()`);
    expect(result).toEqual(["loaded", "undefined", "SecurityError", "error", 206, "bytes 7-10/22", "part"]);
    expect(asked).toEqual(
      expect.arrayContaining([
        ["link", true],
        ["script", false],
      ]),
    );
  });

  it("may be a stranger's pages, which show no notifications, share no cookies and leave no worker behind", async () => {
    writeFileSync(join(folder, "worker.js"), "");
    writeFileSync(
      join(folder, "stranger.html"),
      `<script>
        const own = document.cookie;
        for (const domain of ["velmora-file.localhost", "localhost", location.hostname])
          document.cookie = "from=stranger; SameSite=None; Secure; Partitioned; Domain=" + domain;
        const tell = (worker) => parent.postMessage([own, document.cookie, Notification.permission, worker], "*");
        navigator.serviceWorker.register("worker.js").then(() => tell("registered"), () => tell("refused"));
      </script>`,
    );
    parts.files.serve(async (address) => {
      return { status: 200, file: join(folder, address.endsWith("/worker.js") ? "worker.js" : "stranger.html") };
    });
    const open = (token: string) =>
      window.page.run(`new Promise((resolve) => {
        addEventListener("message", ({ data }) => resolve(data), { once: true });
        const frame = document.createElement("iframe");
        frame.src = ${JSON.stringify(parts.files.toPage(`velmora-file://${token}`))};
        document.body.append(frame);
      })`);
    const said = ["", "from=stranger", "denied", "refused"];
    expect([await open("first"), await open("second")]).toEqual([said, said]);
    expect(await window.page.run("Notification.permission")).toBe("granted");
  });

  it("have a path that the page can ask for", async () => {
    const file = join(folder, "a 文件.txt");
    writeFileSync(file, "text");
    await window.page.run(`document.body.innerHTML = "<input type=file>"`);
    const page = parts.browser.page(window)!;
    const { result } = await page.command!("Runtime.evaluate", { expression: "document.querySelector('input')" });
    await page.command!("DOM.setFileInputFiles", {
      files: [file],
      objectId: (result as { objectId: string }).objectId,
    });
    const paths = await window.page.run(`[
      pageBridge.pathForFile(document.querySelector("input").files[0]),
      pageBridge.pathForFile(new File(["x"], "made here.txt")),
      (() => { try { pageBridge.pathForFile("text") } catch (error) { return error.name } })(),
    ]`);
    expect(paths).toEqual([file, "", "TypeError"]);
  });
});

describe("a window", () => {
  it("goes where it is put, also while it is hidden", async () => {
    window.hide();
    window.setBounds({ x: 40, y: 30, width: 700 });
    expect([window.isVisible(), window.isMinimized()]).toEqual([false, false]);
    window.show();
    const place = "[screenX, screenY, outerWidth, outerHeight, document.hidden]";
    await expect.poll(() => window.page.run(place)).toEqual([40, 30, 700, 600, false]);
    window.maximize();
    await expect.poll(() => window.page.run("outerWidth")).toBeGreaterThan(700);
    expect([window.isMaximized(), window.bounds().width]).toEqual([true, 700]);
    // It may end while it is hidden, and its next start must find it as it was.
    window.hide();
    expect(window.isMaximized()).toBe(true);
    window.show();
    window.restore();
    await expect.poll(() => window.page.run(place)).toEqual([40, 30, 700, 600, false]);
  });

  it("shows a page as it is after an update, under its old address", async () => {
    const file = join(pagesFolder, "updated.html");
    const monthAgo = Date.now() / 1000 - 30 * 24 * 60 * 60;
    const seen: unknown[] = [];
    for (const text of ["old", "new"]) {
      writeFileSync(file, `<!doctype html><p>${text}</p>`);
      utimesSync(file, monthAgo, monthAgo);
      await window.page.load("/updated.html?page=1");
      seen.push(await window.page.run("document.body.innerText"), window.page.url());
      await window.page.load("/empty.html");
    }
    expect(seen).toEqual(["old", "/updated.html?page=1", "new", "/updated.html?page=1"]);
  });

  it("comes back after its page or the whole browser has died", async () => {
    const crashed = once(window.page, "gone");
    parts.browser.page(window)!.command!("Page.crash").catch(() => {});
    expect(await crashed).toMatchObject({ reason: "crashed" });
    await window.page.load("/empty.html?after=crash");

    const gone = once(window.page, "gone");
    const [, pid] = /-(\d+)$/.exec(readlinkSync(join(folder, "browser", "SingletonLock")))!;
    process.kill(Number(pid), "SIGKILL");
    expect(await gone).toMatchObject({ reason: "browser-ended" });
    expect([window.alive(), parts.browser.page()]).toEqual([true, null]);
    window.show();
    await once(window.page, "loaded");
    expect([window.page.url(), await window.page.run("typeof pageBridge")]).toEqual([
      "/empty.html?after=crash",
      "object",
    ]);
  });

  it("finds what its page has stored, at the next start with another port", async () => {
    // As a person would, it writes when the browser's own store is open. Before that, a quit could come first.
    const store = join(folder, "browser", "Default", "Local Storage", "leveldb", "CURRENT");
    await expect.poll(() => existsSync(store)).toBe(true);
    await window.page.run("localStorage.text = '草稿'");
    await parts.browser.closePages();
    await parts.browser.end();
    const before = parts.port;
    parts = await startHost();
    window = await openWindow(parts);
    expect(parts.port).not.toBe(before);
    expect(await window.page.run("localStorage.text")).toBe("草稿");
  });

  it("opens although the command that was kept for its browser no longer works", async () => {
    await parts.browser.closePages();
    await parts.browser.end();
    const [script, file] = [findBrowser()!, "/bin/false"];
    const stamp = [script, file].map((path) => statSync(path).mtimeMs).join(" ");
    const kept = { script, file, flags: [], env: {}, stamp, learnt: Date.now() };
    writeFileSync(join(folder, "browser-command.json"), JSON.stringify(kept));
    parts = await startHost(await startFirstBrowser(places));
    window = await openWindow(parts);
    expect(await window.page.run("typeof pageBridge")).toBe("object");
  });
});
