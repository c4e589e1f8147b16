import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  activateAgentDataScope,
  configureVelmoraDataPaths,
  getActiveAgentDataScopeKey,
  getAgentDataDir,
  getAgentSessionMessagesPath,
  getAgentWorkspacePath,
  getConfigDir,
  getConfigDirName,
  getSettingsPath,
  resolveAgentSessionWorkspacePath,
  resolveWorkspaceFilesDir,
  withAgentDataScope,
  withoutAgentDataScope,
} from "./config-paths.ts";
import { dataPathsBelow, resolveVelmoraDataMode } from "./data-paths.ts";
import { findDataRoot } from "./data-root.mjs";
import {
  getBundledCliPath,
  getBundledOfficePythonPath,
  getBundledRuntimeResources,
  setInstallationFacts,
  setPreparedRuntimeResources,
} from "./installation-paths.ts";

let folder: string;
let logged: unknown[];
const install = (name: string) => {
  configureVelmoraDataPaths(dataPathsBelow(join(folder, name)));
  return join(folder, name);
};
beforeEach(() => {
  logged = [];
  vi.spyOn(console, "log").mockImplementation((...values) => void logged.push(...values));
  folder = mkdtempSync(join(tmpdir(), "velmora-test-"));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

test("all stores follow the installed set", () => {
  install("root");
  const account = install("accounts/one/desktop");
  expect([getConfigDirName(), getConfigDir()]).toEqual(["desktop", account]);
  expect(getSettingsPath()).toBe(join(account, "settings.json"));
  for (const path of Object.values({ ...dataPathsBelow(account), mvpCredentials: account })) {
    expect(existsSync(path)).toBe(true);
  }
  expect(existsSync(dataPathsBelow(account).mvpCredentials)).toBe(false);
});

test("a folder is made when it is first asked for, and told once", () => {
  install("root");
  resolveWorkspaceFilesDir("x");
  resolveAgentSessionWorkspacePath("x", "s");
  expect(existsSync(join(folder, "root/agent-workspaces"))).toBe(false);
  const path = getAgentWorkspacePath("x");
  getAgentWorkspacePath("x");
  expect(existsSync(path)).toBe(true);
  expect(logged.filter((line) => line === `[配置] 已创建 Agent 工作区: ${path}`)).toHaveLength(1);
});

test("a long operation goes on writing where it began", async () => {
  const first = install("first");
  const written: string[] = [];
  const save = (name: string) => {
    const path = getAgentSessionMessagesPath(name);
    writeFileSync(path, "");
    written.push(path);
  };
  const operation = withAgentDataScope(async () => {
    setTimeout(() => save("timer"), 10);
    await sleep(20);
    save("awaited");
    return [getAgentDataDir(), withoutAgentDataScope(getAgentDataDir)];
  });
  const second = install("second");
  save("new");
  expect(await operation).toEqual([first, second]);
  expect(written).toEqual([
    join(second, "agent-sessions/new.jsonl"),
    join(first, "agent-sessions/timer.jsonl"),
    join(first, "agent-sessions/awaited.jsonl"),
  ]);
});

test("an identity has a folder of its own until the next set is installed", () => {
  const root = install("root");
  const identity = { baseUrl: "https://cloud.example/", tenantId: "t", userId: "u" };
  expect(getActiveAgentDataScopeKey()).toBeUndefined();
  expect(activateAgentDataScope(identity)).toBe(true);
  expect(activateAgentDataScope({ ...identity, baseUrl: "https://cloud.example" })).toBe(false);
  expect(getAgentDataDir()).toBe(join(root, "agent-identities", getActiveAgentDataScopeKey()!));
  expect(activateAgentDataScope({ ...identity, baseUrl: "https://cloud.example//" })).toBe(true);
  expect(activateAgentDataScope(undefined)).toBe(true);
  expect([getActiveAgentDataScopeKey(), getAgentDataDir()]).toEqual([null, join(root, "agent-identities/signed-out")]);
  install("root");
  expect([getActiveAgentDataScopeKey(), getAgentDataDir()]).toEqual([undefined, root]);
});

test.each([
  [{ isPackaged: false, velmoraDev: false }, "development"],
  [{ isPackaged: true, velmoraDev: true }, "development"],
  [{ isPackaged: true, velmoraDev: false }, "production"],
  [{ isPackaged: false, velmoraDev: true, e2eDataMode: "production" }, "production"],
])("%j is %s", (input, mode) => {
  expect(resolveVelmoraDataMode(input)).toBe(mode);
  expect(() => resolveVelmoraDataMode({ ...input, e2eDataMode: "" })).toThrow("只允许 development 或 production");
});

test("the data root, and which folders a test may use", () => {
  const test = (VELMORA_PERSONAL_TEST_HOME: string, packaged = false, smoke = "") =>
    findDataRoot({ env: { VELMORA_PERSONAL_TEST_HOME, VELMORA_PERSONAL_PACKAGED_SMOKE: smoke }, packaged });
  expect(findDataRoot({ env: {}, home: "/home/a" })).toEqual({
    root: join("/home/a", ".velmora-personal-v1-dev"),
    packaged: false,
    test: false,
  });
  expect(findDataRoot({ env: {}, home: "/home/a", packaged: true }).root).toBe(join("/home/a", ".velmora-personal"));
  expect(test(folder)).toEqual({ root: folder, packaged: false, test: true });

  const smoke = join(folder, "velmora-personal-packaged-smoke-1");
  mkdirSync(smoke);
  expect(test(smoke, true, "1").root).toBe(smoke);
  symlinkSync(homedir(), join(folder, "link"));
  const refused: Parameters<typeof test>[] = [
    [tmpdir()],
    [homedir()],
    ["relative"],
    [join(folder, "link")],
    [folder, true, "1"],
    [smoke, true],
  ];
  for (const attempt of refused) expect(() => test(...attempt)).toThrow("测试目录必须是系统临时目录的独立子目录");
});

test("shipped files are found in the resources, or not at all", () => {
  const resources = join(folder, "resources");
  setInstallationFacts({ packaged: true, resourcesFolder: resources, homeFolder: folder });
  expect([getBundledCliPath("linux"), getBundledRuntimeResources()]).toEqual([undefined, resources]);
  mkdirSync(join(resources, "bin"), { recursive: true });
  writeFileSync(join(resources, "bin/velmora"), "");
  expect(getBundledCliPath("win32")).toBe(join(resources, "bin/velmora"));
  writeFileSync(join(resources, "bin/velmora.exe"), "");
  expect(getBundledCliPath("win32")).toBe(join(resources, "bin/velmora.exe"));
  const python = join(folder, "prepared/office-runtime/python");
  mkdirSync(python, { recursive: true });
  writeFileSync(join(python, "python.exe"), "");
  setPreparedRuntimeResources(join(folder, "prepared"));
  expect(getBundledOfficePythonPath("win32")).toBe(join(python, "python.exe"));
});
