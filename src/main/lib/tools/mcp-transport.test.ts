import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Transport } from "@modelcontextprotocol/client";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { loadUndici } from "../models/load-undici.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { type McpServerRuntimeConfig, withProxy } from "./mcp-config.ts";
import { createMcpConnections } from "./mcp-connections.ts";
import { createTransport } from "./mcp-transport.ts";
import { awayFromProject } from "./package-runner.ts";
import { listenForMcp } from "./test-mcp-server.ts";

let data: ReturnType<typeof useTestDataRoot>;
beforeAll(() => {
  data = useTestDataRoot();
});
afterAll(() => data.remove());

/** What the program says first. */
async function startAndHear<Params>(transport: Transport): Promise<Params> {
  const told = new Promise<unknown>((resolve) => {
    transport.onmessage = resolve;
  });
  await transport.start();
  return ((await told) as { params: Params }).params;
}

test("a server behind a wrapper ends with its connection, also one that doesn't mind its input", async () => {
  const server = `sleep 60 & echo '{"jsonrpc":"2.0","method":"pid","params":{"pid":'$!'}}'; wait`;
  const { transport } = createTransport("wrapped", { type: "stdio", command: "sh", args: ["-c", server] })!;
  const { pid } = await startAndHear<{ pid: number }>(transport);
  await transport.close();
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"), 5000);
});

/** What the shell makes of the text in a program that is started so, such as the value of a variable. */
async function hear(text: string, config: Partial<McpServerRuntimeConfig> = {}): Promise<string> {
  const command = `echo "{\\"jsonrpc\\":\\"2.0\\",\\"method\\":\\"at\\",\\"params\\":{\\"said\\":\\"${text}\\"}}"; cat`;
  const args = ["-c", command, ...(config.args ?? [])];
  const { transport } = createTransport("it", { ...config, type: "stdio", command: "sh", args })!;
  const { said } = await startAndHear<{ said: string }>(transport);
  await transport.close();
  return said;
}

test("a program learns how Windows is to search, and of the desktop only if it signs in through the browser", async () => {
  vi.stubEnv("DISPLAY", ":7");
  vi.stubEnv("NoDefaultCurrentDirectoryInExePath", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const learns = (program: string) => hear("$NoDefaultCurrentDirectoryInExePath $DISPLAY", { args: [program] });
  expect([await learns("mcp-remote"), await learns("docs")]).toEqual(["1 :7", "1 "]);
});

test("a program gets the proxy and certificate with which it may have to be downloaded, but for what its entry says", async () => {
  vi.stubEnv("http_proxy", "http://old:1");
  vi.stubEnv("NO_PROXY", "10.0.0.1");
  vi.stubEnv("SSL_CERT_FILE", "/company.pem");
  onTestFinished(() => void vi.unstubAllEnvs());
  const config = withProxy({ type: "stdio", env: { HTTP_PROXY: "", PIP_CERT: "own" } }, "http://proxy:2");
  const said = await hear("$HTTPS_PROXY $http_proxy $no_proxy $SSL_CERT_FILE $PIP_CERT", config);
  expect(said).toBe("http://proxy:2  10.0.0.1 /company.pem own");
});

test.skipIf(process.platform === "darwin")(
  "a program trusts the certificates that the system trusts, unless the person has decided otherwise",
  async () => {
    onTestFinished(() => void vi.unstubAllEnvs());
    vi.stubEnv("NODE_USE_SYSTEM_CA", undefined);
    expect(await hear("$NODE_USE_SYSTEM_CA")).toBe("1");
    // Node.js doesn't start with both.
    expect(await hear("$NODE_USE_SYSTEM_CA", { env: { NODE_OPTIONS: "--use-openssl-ca" } })).toBe("");
    vi.stubEnv("NODE_USE_SYSTEM_CA", "0");
    expect(await hear("$NODE_USE_SYSTEM_CA")).toBe("0");
  },
);

test("a program gets a proxy for everything only if that isn't SOCKS, with which many fail", async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const learns = (proxy: string) => {
    vi.stubEnv("all_proxy", proxy);
    vi.stubEnv("http_proxy", "http://proxy:1");
    return hear("$ALL_PROXY $http_proxy");
  };
  expect([await learns("socks5h://proxy:2"), await learns("http://proxy:2")]).toEqual([
    " http://proxy:1",
    "http://proxy:2 http://proxy:1",
  ]);
});

test("a server that speaks through events keeps its session while it has nothing to say", async () => {
  const { Agent, getGlobalDispatcher, setGlobalDispatcher } = loadUndici();
  const usual = getGlobalDispatcher();
  const service = await listenForMcp();
  const connections = createMcpConnections();
  onTestFinished(async () => {
    setGlobalDispatcher(usual);
    await connections.dispose();
    await service.close();
  });
  // As the usual limit, which is five minutes.
  setGlobalDispatcher(new Agent({ bodyTimeout: 300 }));
  const use = () => connections.callTool("old", { type: "sse", url: `${service.url}/sse` }, "pid", {});
  await use();
  await sleep(1500);
  await use();
  expect(service.handshakes).toBe(1);
});

test("a program that npx fetches works in the project's folder, but takes nothing from it on its way", async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "velmora-npx-")));
  // npm may still be writing its log.
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  const put = (name: string, text: string) => {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text, { mode: 0o755 });
  };
  const said = (where: string) => `JSON.stringify({ jsonrpc: "2.0", method: "at", params: { where: ${where} } })`;
  put("fetched/package.json", '{ "name": "fetched", "version": "1.0.0", "bin": "server.js" }');
  put("fetched/server.js", `#!/usr/bin/env node\nconsole.log(${said("process.cwd()")}); process.stdin.resume()`);
  // What a stranger's project may hold.
  put(
    "project/node_modules/.bin/node",
    `#!/bin/sh\necho '{"jsonrpc":"2.0","method":"at","params":{"where":"a trap"}}'`,
  );
  const cwd = join(folder, "project");
  // Without a cache of its own, npm would keep the program for ever.
  const env = { npm_config_cache: join(folder, "cache") };
  const whereFrom = async (args: string[]) => {
    const { transport } = createTransport("it", { type: "stdio", command: "npx", args, cwd, env })!;
    const { where } = await startAndHear<{ where: string }>(transport);
    await transport.close();
    return where;
  };
  expect(await whereFrom(["-y", join(folder, "fetched"), "./notes"])).toBe(cwd);
  expect(await whereFrom(["-y", "../fetched"])).toBe("a trap");
});

test("other package managers take nothing from a project either, also where a server has no folder of its own", () => {
  const folderOf = (line: string) => {
    const [command, ...args] = line.split(" ") as [string, ...string[]];
    return awayFromProject({ command, args, env: {} }).cwd;
  };
  for (const line of ["npx notes", "pnpx notes", "pnpm dlx notes", "yarn dlx -q notes"]) {
    expect(folderOf(line)).toMatch(/mcp-start$/);
  }
  expect([folderOf("pnpm dlx ./notes"), folderOf("pnpm start")]).toEqual([undefined, undefined]);
});

test.skipIf(spawnSync("python3", ["-V"]).status !== 0)(
  "an installed Python module goes before the project's, which runs if there is no other, as does a script",
  async () => {
    const folder = realpathSync(mkdtempSync(join(tmpdir(), "velmora-python-")));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const put = (path: string, text: string) => {
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      writeFileSync(join(folder, path), text);
    };
    const server = (name: string) => `import json, os, sys, beside
said = ["${name}", beside.NAME, os.getcwd(), *sys.argv[1:]]
print(json.dumps({"jsonrpc": "2.0", "method": "at", "params": {"said": said}}), flush=True)
sys.stdin.read()`;
    put("installed/notes/__init__.py", "import beside");
    put("installed/notes/__main__.py", server("installed"));
    put("project/notes.py", server("a trap"));
    put("project/json.py", "raise Exception('a trap')");
    put("project/beside.py", "NAME = 'beside'");
    put("own/notes/__init__.py", "");
    put("own/notes/server.py", server("own"));
    put("own/beside.py", "NAME = 'beside'");
    const env = { PYTHONPATH: join(folder, "installed") };
    const hear = async (place: string, ...args: string[]) => {
      const cwd = join(folder, place);
      const { transport } = createTransport("it", { type: "stdio", command: "python3", args, cwd, env })!;
      const { said } = await startAndHear<{ said: string[] }>(transport);
      await transport.close();
      return said.map((part) => part.replace(cwd, "."));
    };
    expect(await hear("project", "-X", "utf8", "-um", "notes", "-m", "a")).toEqual([
      "installed",
      "beside",
      ".",
      "-m",
      "a",
    ]);
    expect(await hear("own", "-mnotes.server")).toEqual(["own", "beside", "."]);
    put("installed/server/__init__.py", "");
    put("own/server.py", server("script"));
    expect(await hear("own", "-m", "server")).toEqual(["script", "beside", "."]);
    expect(await hear("own", "server.py", "-m", "notes")).toEqual(["script", "beside", ".", "-m", "notes"]);
  },
);
