import { existsSync, mkdirSync, symlinkSync, utimesSync } from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { basename, join } from "node:path";
import type { StorageCategoryKey } from "@velmora/shared/types/storage.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readFiles, writeFiles } from "../migration/test-archives.ts";
import { openTestSessions } from "../sessions/test-sessions.ts";
import { updateSettings } from "../settings/settings-service.ts";
import { aloneWithOrphans } from "../storage/cleanup-guards.ts";
import { fsError } from "../storage/test-fs-fault.ts";
import { cleanupStorage, cleanupStorageAtStart } from "./storage-cleanup.ts";
import { calculateStorageStats } from "./storage-stats.ts";

const DAY_MS = 86_400_000;
const ALL: StorageCategoryKey[] = ["agent-sessions", "sdk-config", "workspaces", "conversations", "attachments"];
const loopFile = (id: string) => `sdk-config/sessions/2026-01-01T00-00-00-000Z_${id}.jsonl`;

const ORPHANS = [
  "agent-sessions/gone.jsonl",
  "sdk-config/projects/old/loop-gone.jsonl",
  "sdk-config/file-history/loop-gone/v1",
  "sdk-config/sessions/durable/gone/record",
  loopFile("loop-gone"),
  "agent-workspaces/site/gone/out.md",
];
const OWNED = [
  "agent-sessions/kept.jsonl",
  "sdk-config/projects/new/loop-kept.jsonl",
  "sdk-config/file-history/loop-source/v1",
  "sdk-config/sessions/durable/kept/record",
  "sdk-config/sessions/agent-runtime-errors.jsonl",
  "usage-records/2026-01-01.jsonl",
  ...["loop-kept", "loop-source", "by-file"].map(loopFile),
  ...[
    "kept",
    "workspace-files",
    "skill-migration-backups",
    ".git",
    "gone/.context",
    "only/.context",
    "deps/node_modules",
  ].map((name) => `agent-workspaces/site/${name}/a`),
  "conversations/c.jsonl",
  "attachments/c/a.png",
];
/** Of a first run, which the index doesn't know yet. */
const YOUNG = ["sdk-config/sessions/durable/young/record", loopFile("young")];

let store: ReturnType<typeof openTestSessions>;
const at = (name: string) => join(store.root, name);
const record = (id: string, more = {}) => ({ id, title: id, createdAt: 1, updatedAt: Date.now(), ...more });
const removeOrphans = () => cleanupStorage({ categories: ALL, orphansOnly: true, archivedBeforeDays: 0 }, store);
const left = (names: string[]) => names.filter((name) => existsSync(at(name)));
const fill = (names: string[]) => writeFiles(store.root, Object.fromEntries(names.map((name) => [name, "1234"])));

beforeEach(() => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  store = openTestSessions();
  const links = {
    sdkSessionId: "loop-kept",
    forkSourceSdkSessionId: "loop-source",
    piSessionFile: `/moved/${loopFile("by-file")}`,
  };
  store.appendAgentSessions([record("kept", links)]);
  fill([...ORPHANS, ...OWNED, ...YOUNG]);
  const folders = ["gone", "kept", "young"].map((name) => `sdk-config/sessions/durable/${name}`);
  for (const name of [...ORPHANS, ...OWNED, ...folders]) utimesSync(at(name), 1, 1);
  return () => store[Symbol.dispose]();
});
afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

function beforeEachUnlink(act: (path: string) => void): void {
  const { unlink } = fs;
  vi.spyOn(fs, "unlink").mockImplementation(async (path) => {
    act(String(path));
    await unlink(path);
  });
  syncBuiltinESMExports();
}

test("lists the leftovers, and removes exactly these, following no link", async () => {
  fill(["project/mine.txt", "temp/previews/a.html", "temp/unmanaged"]);
  for (const link of [
    "agent-workspaces/site/link",
    "agent-workspaces/link",
    "sdk-config/file-history/loop-gone/link",
  ]) {
    symlinkSync(at("project"), at(link));
  }
  const { categories, totalBytes } = await calculateStorageStats(store);
  expect(categories.map(({ key, count, orphanCount }) => [key, count, orphanCount])).toEqual([
    ["agent-sessions", 2, 1],
    ["sdk-config", 14, 4],
    ["workspaces", 7, 1],
    ["conversations", 1, 0],
    ["attachments", 1, 0],
    ["temp-files", 1, 0],
  ]);
  expect(totalBytes).toBe(26 * 4);
  expect(categories.flatMap(({ orphanItems }) => orphanItems.map(({ path }) => path))).toEqual(
    ORPHANS.map((name) => `~/${basename(store.root)}/${name.replace(/\/(v1|record|out\.md)$/, "")}`),
  );

  const before = Object.keys(readFiles(store.root));
  expect(await removeOrphans()).toEqual({ freedBytes: 24, deletedCount: 6, errors: [] });
  expect(left(before)).toEqual(before.filter((name) => !ORPHANS.includes(name) && !name.includes("loop-gone/link")));
  expect(left(["sdk-config/projects/old", "project/mine.txt"])).toEqual(["project/mine.txt"]);
});

test("a long list is cut, its sums are not", async () => {
  fill(Array.from({ length: 80 }, (_, index) => `agent-sessions/${index}.jsonl`));
  const [transcripts] = (await calculateStorageStats(store)).categories;
  expect(transcripts).toMatchObject({
    orphanCount: 81,
    orphanBytes: 324,
    orphanItemsTruncated: true,
    orphanItems: { length: 80 },
  });
});

test.for<[string, string, () => void]>([
  ["is damaged", "agent-sessions.json.corrupt-", () => writeFiles(store.root, { "agent-sessions.json": "{" })],
  ["is blank", "agent-sessions.json", () => writeFiles(store.root, { "agent-sessions.json": "" })],
  ["can't be read", "agent-workspaces.json", () => mkdirSync(at("agent-workspaces.json"))],
  ["was once set aside", "agent-workspaces.json.corrupt-1", () => fill(["agent-workspaces.json.corrupt-1"])],
])("nothing is an orphan while an index %s", async ([, name, damage]) => {
  damage();
  const error = expect.stringContaining(`工作、问答或项目索引已损坏，已跳过清理：${at(name)}`);
  const { categories, indexError } = await calculateStorageStats(store);
  expect([categories.some(({ hasOrphans }) => hasOrphans), indexError]).toEqual([false, error]);
  expect(await removeOrphans()).toEqual({ freedBytes: 0, deletedCount: 0, errors: [error] });
  expect(left([...ORPHANS, ...OWNED])).toEqual([...ORPHANS, ...OWNED]);
});

test("spares a session that is made meanwhile, waits for an import, and tells of a failed removal", async () => {
  fill(["agent-sessions/imported.jsonl", "agent-sessions/new.jsonl"]);
  beforeEachUnlink((path) => {
    if (!path.endsWith("agent-sessions/gone.jsonl")) return;
    store.appendAgentSessions([record("new")]);
    throw fsError("EIO");
  });
  const importing = aloneWithOrphans(async () => {
    // Takes as long as the clean-up would.
    for (const _ of ALL) await calculateStorageStats(store);
    store.appendAgentSessions([record("imported")]);
  });
  const [{ errors }] = await Promise.all([removeOrphans(), importing]);
  expect(errors).toEqual([`删除失败 ${at("agent-sessions/gone.jsonl")}: EIO`]);
  expect(Object.keys(readFiles(at("agent-sessions")))).toEqual([
    "gone.jsonl",
    "imported.jsonl",
    "kept.jsonl",
    "new.jsonl",
  ]);
});

test("the start clears what the two settings say", async () => {
  const daysAgo = (days: number) => Date.now() - days * DAY_MS;
  store.appendAgentSessions([
    record("old", {
      archived: true,
      updatedAt: daysAgo(31),
      sdkSessionId: "loop-old",
      piSessionFile: at(loopFile("loop-old")),
    }),
    record("paused", { archived: true, updatedAt: daysAgo(31), durablePending: true }),
    record("recent", { archived: true, updatedAt: daysAgo(29) }),
    record("unused", { updatedAt: daysAgo(70) }),
    record("open", { updatedAt: daysAgo(31) }),
  ]);
  // Nothing has changed in it for longer than in "old", but it is archived only now.
  store.autoArchiveAgentSessions(60, () => false);
  const stays = [
    ...["recent", "unused", "open", "paused"].map((id) => `agent-sessions/${id}.jsonl`),
    "sdk-config/sessions/durable/paused/record",
    "temp/unmanaged",
    ...ORPHANS,
  ];
  const archived = [
    "agent-sessions/old.jsonl",
    "sdk-config/file-history/loop-old/v1",
    "sdk-config/sessions/durable/old/record",
    loopFile("loop-old"),
  ];
  const temp = "temp/screenshots/a.png";
  fill([...stays, ...archived, temp]);
  await cleanupStorageAtStart(store);
  expect(left([temp, ...archived])).toEqual(archived);

  fill([temp]);
  updateSettings({ autoCleanupTempOnStart: false, autoCleanupArchivedDays: 30 });
  await cleanupStorageAtStart(store);
  expect(left([...stays, ...archived, temp])).toEqual([...stays, temp]);
});
