import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { networkInterfaces, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Core, runCore } from "./core.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "start-"));
  mkdirSync(join(root, "src/main"), { recursive: true });
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/** Runs a core that writes down its arguments, then does the given. */
function run(script: string): Core {
  const lines = [
    `import { appendFileSync, readFileSync, writeFileSync } from "node:fs";`,
    `const [what] = process.argv.slice(2), state = process.env.VELMORA_START_STATE;`,
    `appendFileSync(${JSON.stringify(join(root, "log"))}, what + " ");`,
  ];
  writeFileSync(join(root, "src/main/index.ts"), [...lines, script].join("\n"));
  return runCore({ root, dataRoot: root, args: ["first"], env: process.env, lateEnv: Promise.resolve({}) });
}

test("a core that wishes so starts again with other arguments, finds what it kept, and its last exit code counts", async () => {
  const core = run(`
    if (what === "first") writeFileSync(state, JSON.stringify({ pageSession: "7", relaunch: ["second"] }));
    else process.exit(JSON.parse(readFileSync(state, "utf8")).pageSession);`);
  expect(await core.ended).toBe(7);
  expect(readFileSync(join(root, "log"), "utf8")).toBe("first second ");
  expect(readdirSync(root).filter((name) => name.startsWith("start-"))).toEqual([]);
});

test("a core that is told to stop ends in its own way and does not start again", async () => {
  const core = run(`
    writeFileSync(state, JSON.stringify({ relaunch: ["again"] }));
    process.on("disconnect", () => { appendFileSync(${JSON.stringify(join(root, "log"))}, "saved "); process.exit(3); });
    appendFileSync(${JSON.stringify(join(root, "log"))}, "ready ");
    setTimeout(() => {}, 60_000);`);
  const log = () => readFileSync(join(root, "log"), "utf8");
  await vi.waitFor(() => expect(log()).toBe("first ready "), 5000);
  core.stop();
  core.stop();
  expect(await core.ended).toBe(0);
  expect(log()).toBe("first ready saved ");
});

test("the port of pages that are open in the person's own browser is never free while the program starts again", async () => {
  const addresses = Object.values(networkInterfaces()).flatMap((all = []) => all.map(({ address }) => address));
  const hosts = ["127.0.0.1", "::1"].filter((address) => addresses.includes(address));
  const host = (name: string) => JSON.stringify(join(import.meta.dirname, "../../src/host/server", name));
  const core = run(`
    import { createServer } from "node:http";
    import { once } from "node:events";
    import { drawPort } from ${host("kept-port.ts")};
    import { keepSocket, openKeptSocket } from ${host("kept-socket.ts")};
    import { startServer } from ${host("server.ts")};
    const note = (text) => appendFileSync(${JSON.stringify(join(root, "log"))}, text + " ");
    if (what === "first") {
      const { port, listeners } = await startServer({ withPort: true, port: drawPort(), drawPort });
      for (const listener of listeners) keepSocket(listener);
      writeFileSync(state, JSON.stringify({ relaunch: [String(port)] }));
      setTimeout(() => process.exit(), 300);
    } else {
      const hosts = ${JSON.stringify(hosts)};
      for (const host of hosts) {
        const [error] = await once(createServer().listen(Number(what), host), "error").catch((reason) => [reason]);
        note(error.code);
      }
      const server = await openKeptSocket();
      server.on("request", (request, response) => response.end("again"));
      for (const host of hosts) note(await (await fetch("http://" + host.replace("::1", "[::1]") + ":" + what)).text());
      process.exit(5);
    }`);
  expect(await core.ended).toBe(5);
  const noted = ["EADDRINUSE", "again"].flatMap((text) => hosts.map(() => text));
  expect(readFileSync(join(root, "log"), "utf8").trim().split(" ").slice(2)).toEqual(noted);
});
