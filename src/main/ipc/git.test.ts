import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ChangedFile, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { GitChangeSet, GitDiffContents } from "@velmora/shared/types/git.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeHost, type FakeHost } from "../../host/fake/fake-host.ts";
import { createPathGuard } from "../lib/access/path-guard.ts";
import { useTestDataRoot } from "../lib/storage/test-data-root.ts";
import { gitHandlers } from "./git.ts";
import { type CoreServices, registerHandlers } from "./handlers.ts";
import { createTestContext } from "./test-context.ts";

vi.setConfig({ testTimeout: 30_000 });

let data: ReturnType<typeof useTestDataRoot>;
let folder: string;
let project: string;
let host: FakeHost;
let transcript: SDKMessage[];
beforeEach(() => {
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  data = useTestDataRoot();
  folder = realpathSync(mkdtempSync(join(tmpdir(), "velmora-git-")));
  project = join(folder, "project");
  commit("project", { "src/a.ts": "1\n2\n3\n4\n5\n6\n", "[id].tsx": "id\n", "i.tsx": "i\n", "notes.md": "\n a\r\n\n" });
  const session = {
    id: "s",
    title: "",
    createdAt: 1,
    updatedAt: 1,
    attachedDirectories: [project, join(folder, "plain")],
  };
  const guard = createPathGuard({
    getAgentSessionMeta: (id) => (id === "s" ? session : undefined),
    resolveAgentCwd: () => project,
  });
  host = createFakeHost();
  transcript = [];
  const agents = {
    agent: { getLiveAgentSessionSDKMessages: () => [] },
    sessions: { latestMessages: () => transcript.toReversed() },
  } as unknown as CoreServices["agents"];
  const services = { guard, agents } as CoreServices;
  registerHandlers(host.channel, gitHandlers(createTestContext(host, services)));
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  data.remove();
  rmSync(folder, { recursive: true, force: true });
});

const git = (place: string, ...args: string[]) =>
  execFileSync("git", ["-c", "user.name=T", "-c", "user.email=t@example.com", ...args], {
    cwd: join(folder, place),
    stdio: "pipe",
  });

function put(place: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, place, name)), { recursive: true });
    writeFileSync(join(folder, place, name), text);
  }
}

function commit(place: string, files: Record<string, string>): void {
  put(place, files);
  if (!existsSync(join(folder, place, ".git"))) git(place, "init", "-b", "main");
  git(place, "add", ".");
  git(place, "commit", "-m", "A");
}

const ask = (channel: string, filePath: string, more = {}) =>
  host.call(`git:${channel}`, { dirPath: project, filePath, sessionId: "s", ...more });
const summary = (changes: unknown) => {
  const { files, untrackedFiles } = changes as GitChangeSet;
  return [
    ...files.map((file) => `${file.status} ${file.filePath} +${file.additions} -${file.deletions} ${file.source}`),
    ...untrackedFiles.map((file) => file.filePath),
  ];
};

test("renamed and oddly named files are counted, also in a workspace behind a link and in a nested repository", async () => {
  commit("project", { 'a => "b"\t.md': "1\n" });
  git("project", "mv", "src/a.ts", "src/b.ts");
  put("project", { "src/b.ts": "1\n2\n3\n4\n5\n6\n7\n", 'a => "b"\t.md': "2\n3\n", "src/.env": "", ".cache/x": "" });
  rmSync(join(project, "i.tsx"));
  const link = join(folder, "link");
  symlinkSync(project, link);
  expect(summary(await host.call("git:get-unstaged-changes", link, join(link, "src"), folder, [], "s"))).toEqual([
    'modified a => "b"\t.md +2 -1 none',
    "deleted i.tsx +0 -1 none",
    "modified src/b.ts +1 -0 session",
    "src/.env",
  ]);

  commit("project/src/inner", { "文件.md": "旧\n" });
  put("project/src/inner", { "文件.md": "新\n" });
  const nested = await host.call(
    "git:get-unstaged-changes",
    join(project, "src"),
    undefined,
    undefined,
    undefined,
    "s",
  );
  expect(nested).toMatchObject({
    gitRootNames: ["project", "inner"],
    files: [{ filePath: "src/b.ts" }, { filePath: "文件.md" }],
  });
});

test("a worktree shows what its branch and its files have changed", async () => {
  git("project", "worktree", "add", "-b", "topic", "../tree");
  commit("tree", { "new.md": "1\n" });
  put("tree", { "new.md": "1\n2\n", "loose.md": "" });
  const changesSince = async (base: string) =>
    summary(await host.call("git:get-worktree-changes", join(folder, "tree"), base, "s"));
  expect(await changesSince("main")).toEqual(["untracked new.md +2 -0 none", "loose.md"]);
  expect(await changesSince("--output=x")).toEqual(["modified new.md +1 -0 none", "loose.md"]);
  expect(await ask("get-diff-contents", "new.md", { dirPath: join(folder, "tree") })).toEqual({
    oldContent: "1\n",
    newContent: "1\n2\n",
  });
  expect(await host.call("git:list-worktrees", project, "s")).toHaveLength(2);
  expect(await host.call("git:list-worktrees", project, "other")).toEqual([]);
});

test("both versions come whole, or not at all", async () => {
  expect(await ask("get-diff-contents", join(project, "notes.md"))).toEqual({
    oldContent: "\n a\n\n",
    newContent: "\n a\n\n",
  });
  put("project", { "new.md": "新\r\n" });
  expect(await ask("get-diff-contents", "new.md")).toEqual({ oldContent: "", newContent: "新\n" });
  expect(await ask("get-untracked-content", "new.md")).toBe("新\n");

  put("project", { "图.png": "\x89PNG\0", "小.pdf": "%PDF-1.4\n" });
  for (const name of ["图.png", "小.pdf"]) {
    expect(await ask("get-diff-contents", name)).toEqual({ oldContent: "", newContent: "", isBinary: true });
  }

  commit("project", { "was-large.log": "x".repeat(10 * 1024 * 1024 + 1) });
  put("project", { "was-large.log": "", "notes.md": "x".repeat(10 * 1024 * 1024 + 1) });
  for (const name of ["was-large.log", "notes.md"])
    expect(await ask("get-diff-contents", name)).toMatchObject({ isTooLarge: true });

  commit("plain/below", { "b.md": "" });
  put("plain", { "a.md": "a" });
  expect(await ask("get-diff-contents", join(folder, "plain/a.md"), { dirPath: join(folder, "plain") })).toEqual({
    oldContent: "a",
    newContent: "a",
  });
  symlinkSync(join(folder, "plain/a.md"), join(project, "out.md"));
  for (const name of ["out.md", "../plain/a.md"]) expect(await ask("get-diff-contents", name)).toBeNull();
  expect(await ask("get-diff-contents", "new.md", { sessionId: "other" })).toBeNull();
});

const asked = (_createdAt: number): SDKMessage => ({
  type: "user",
  message: { content: "改一下" },
  parent_tool_use_id: null,
  _createdAt,
});
const wrote = (details: object): SDKMessage => ({
  type: "user",
  message: { content: [{ type: "tool_result", tool_use_id: "t", content: "" }] },
  parent_tool_use_id: null,
  tool_use_result: details,
});
const ended = (...files: ChangedFile[]): SDKMessage => ({ type: "system", subtype: "files_changed", files });

test("a file is compared with how it was before the last run on it", async () => {
  const file = join(project, "notes.md");
  const before = async (path: string) => {
    const contents = await ask("get-diff-contents", path, { dirPath: dirname(path) });
    return (contents as GitDiffContents).oldContent;
  };
  // Git's log counts in seconds.
  const later = Date.now() + 5000;
  vi.stubEnv("GIT_COMMITTER_DATE", new Date(later).toISOString());
  transcript = [asked(later), wrote({ writtenFile: { path: file, existedBefore: true } }), asked(later + 9000)];
  commit("project", { "notes.md": "committed by the agent\n" });
  put("project", { "notes.md": "and changed\n" });
  expect(await before(file)).toBe("\n a\n\n");

  // Git doesn't know these.
  const report = join(folder, "plain/report.md");
  const lines = (...changed: string[]) => ["标题", ...changed, "c", "d", "e", "f", "尾"].join("\n");
  const edit = (from: string, to: string) => ({
    patch: `--- r\n+++ r\n@@ -1,4 +1,4 @@\n 标题\n-${from}\n+${to}\n c\n d\n`,
    writtenFile: { path: report, existedBefore: true },
  });
  put("plain", { "report.md": `由人加的\n${lines("three")}，也由人改了` });
  transcript = [asked(1), ended({ path: report, updatedAt: 1, isNew: true }), asked(2)];
  expect(await before(report)).toBe("");
  transcript.push(wrote(edit("one", "two")), asked(3), wrote(edit("two", "three")), ended());
  expect(await before(report)).toBe(`由人加的\n${lines("one")}，也由人改了`);
  transcript.push(asked(4), wrote({ writtenFile: { path: report, existedBefore: true, textBefore: "旧\r\n" } }));
  expect(await before(report)).toBe("旧\n");

  // Commands don't say what they change.
  const contents = () => ask("get-diff-contents", report, { dirPath: dirname(report) });
  const unknown = { hasUnknownChanges: true };
  const byTool = (timeBefore: number, timeAfter: number, from: string, to: string) => {
    const { patch, writtenFile } = edit(from, to);
    return wrote({ patch, writtenFile: { ...writtenFile, timeBefore, timeAfter } });
  };
  put("plain", { "report.md": lines("three") });
  transcript = [
    asked(1),
    byTool(5, 10, "one", "two"),
    byTool(10, 20, "two", "three"),
    ended({ path: report, updatedAt: 20 }),
  ];
  expect(await contents()).toEqual({ oldContent: lines("one"), newContent: lines("three") });
  transcript[2] = byTool(15, 20, "two", "three");
  expect(await contents()).toMatchObject(unknown);
  transcript = [asked(1), byTool(10, 20, "two", "three"), ended({ path: report, updatedAt: 30 })];
  expect(await contents()).toMatchObject({ oldContent: lines("two"), ...unknown });
  transcript.push(asked(2), ended({ path: report, updatedAt: 40 }));
  expect(await contents()).toEqual({ oldContent: lines("three"), newContent: lines("three"), ...unknown });

  const plan = join(folder, "plain/.context/plan/搬家.md");
  put("plain/.context/plan", { "搬家.md": "周六搬" });
  const refusal = { type: "tool_result" as const, tool_use_id: "p", content: `${HALTED.planSentBack}：改到周六` };
  const sentBack: SDKMessage = { type: "user", message: { content: [refusal] }, parent_tool_use_id: null };
  const written = { writtenFile: { path: plan, existedBefore: false } };
  const corrected = { writtenFile: { path: plan, existedBefore: true, textBefore: "周日搬" } };
  transcript = [asked(5), wrote(written), sentBack];
  expect(await before(plan)).toBe("");
  transcript.push(wrote(corrected));
  expect(await before(plan)).toBe("周日搬");
});

test("outside of the session's folders, only what it has changed itself is compared", async () => {
  put("desktop", { "课时.csv": "周颖,3\n新的,2\n" });
  const path = join(folder, "desktop/课时.csv");
  const compare = () => ask("get-diff-contents", path, { dirPath: dirname(path) });
  expect(await compare()).toBeNull();
  transcript = [asked(1), wrote({ writtenFile: { path, existedBefore: true, textBefore: "周颖,3\n" } })];
  expect(await compare()).toEqual({ oldContent: "周颖,3\n", newContent: "周颖,3\n新的,2\n" });
});

test("a path is no pattern, and only one file is reverted", async () => {
  put("project", { "[id].tsx": "changed id\n", "i.tsx": "changed i\n" });
  expect(await ask("get-file-diff", "[id].tsx")).toMatch(/^(?!.*changed i\b).*changed id/s);
  await expect(ask("revert-file", "*.tsx")).rejects.toThrow("还原失败: git restore --staged --worktree -- *.tsx");
  await expect(ask("revert-file", "i.tsx", { sessionId: "other" })).rejects.toThrow("不安全的路径: i.tsx");
  rmSync(join(project, "src"), { recursive: true });
  for (const path of [".", project, "src", "src/"])
    await expect(ask("revert-file", path)).rejects.toThrow(`不安全的路径: ${path}`);

  await ask("revert-file", "[id].tsx");
  await ask("revert-file", "src/a.ts");
  expect(
    ["[id].tsx", "i.tsx", "src/a.ts"].map((name) => readFileSync(join(project, name), "utf8").split("\n")[0]),
  ).toEqual(["id", "changed i", "1"]);
});
