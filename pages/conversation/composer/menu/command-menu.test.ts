import type { SessionReferenceResult } from "@velmora/shared/types/agent-session.ts";
import type { FileSearchEntry } from "@velmora/shared/types/files.ts";
import type { WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { expect, it } from "vitest";
import { listSkillItems, resolveMentionFilePath, toSessionItem } from "./command-items.ts";
import { isCommandTrigger } from "./command-suggestion.ts";
import { buildFileMentionTree, listVisibleRows, soleFolder } from "./file-mention-tree.ts";

it.each([
  ["", "/", true],
  ["帮我", "/sk", true],
  ["先看，", "/", true],
  ["abc ", "/", true],
  ["abc", "/", false],
  ["帮我abc", "/", false],
  ["a/b", "/", false],
  ["https:/", "/", false],
  ["", "/a b", false],
])("after %j, typing %j opens the menu: %j", (before, typed, opens) => {
  expect(isCommandTrigger(before, typed)).toBe(opens);
});

it.each([
  ["session", "src/a.md", "/home/u/s/", "/home/u/s/src/a.md"],
  ["session", "src/a.md", "C:\\work\\s", "C:\\work\\s\\src\\a.md"],
  ["session", "/else/a.md", "/home/u/s", "/else/a.md"],
  ["workspace", "D:/x/a.md", "/home/u/s", "D:/x/a.md"],
] as const)("finds a file of the %s at %j below %j", (source, path, base, expected) => {
  expect(resolveMentionFilePath({ source, path }, base)).toBe(expected);
});

it("shows folders first, expands them, and keeps files whose folders weren't found", () => {
  const entry = (
    path: string,
    type: FileSearchEntry["type"] = "file",
    source: FileSearchEntry["source"] = "session",
  ) => ({
    path,
    type,
    source,
    name: path.split(/[/\\]/).at(-1)!,
  });
  const tree = buildFileMentionTree([
    entry("a.md"),
    entry("/p/a.md", "file", "workspace"),
    entry("lost/c.md"),
    entry("src\\b.md"),
    entry("src", "dir"),
  ]);
  const shown = (expanded: string[]) =>
    listVisibleRows(tree, new Set(expanded)).map(({ node, depth }) => `${" ".repeat(depth)}${node.path}`);
  expect(shown([])).toEqual(["src", "/p/a.md", "a.md", "lost/c.md"]);
  expect(shown([tree[0]!.key])).toEqual(["src", " src\\b.md", "/p/a.md", "a.md", "lost/c.md"]);
  expect([soleFolder(tree), soleFolder(tree.slice(0, 1)), soleFolder(tree.slice(1, 2))]).toEqual([
    undefined,
    tree[0],
    undefined,
  ]);
});

it("calls skills as the skills page does, and a project's own and edited ones as the person does", () => {
  const skill = { enabled: true, libraryEnabled: true, isBuiltin: true, description: "Reads and writes .docx files." };
  const librarySkills = [
    { ...skill, slug: "docx", name: "docx" },
    { ...skill, slug: "xlsx", name: "我的表格", edited: true },
  ];
  const items = listSkillItems({
    skills: [{ slug: "pptx", name: "公司模板", enabled: true }],
    librarySkills,
  } as Partial<WorkspaceCapabilities> as WorkspaceCapabilities);
  expect(items.map(({ id, label }) => [id, label])).toEqual([
    ["pptx", "公司模板"],
    ["docx", "Word 文档"],
    ["xlsx", "我的表格"],
  ]);
});

it.each([
  ["旅行社", "workspace-1798452894728", "项目：旅行社 · 28 个老人"],
  ["默认项目", "default", "项目：默认项目 · 28 个老人"],
  ["Website", "website", "项目：Website (website) · 28 个老人"],
])("a work of the project %s (%s) says where it is and what matched", (workspaceName, workspaceSlug, expected) => {
  const found = { sessionId: "s", title: "t", workspaceName, workspaceSlug, snippet: "28 个老人" };
  expect(toSessionItem(found as SessionReferenceResult).description).toBe(expected);
});
