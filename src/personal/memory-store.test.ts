import { randomUUID } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MemoryTopic, PersonalMemoryEntry } from "@velmora/shared/types/personal.ts";
import { expect, onTestFinished, test } from "vitest";
import { PersonalMemoryStore } from "./memory-store.ts";

function storeWith(entries: PersonalMemoryEntry[], enabled = true): PersonalMemoryStore {
  const folder = mkdtempSync(join(tmpdir(), "memory-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const store = new PersonalMemoryStore(folder);
  store.replace({ entries, revision: 3, automatic: false, enabled });
  return store;
}

function entry(content: string, topic: MemoryTopic = "工作背景", updatedAt = 1): PersonalMemoryEntry {
  return { id: randomUUID(), topic, content, updatedAt, sources: [] };
}

test("the file has the layout that backups rely on; a bad state or a lost header is refused", () => {
  const one = entry("第一行\n第二行");
  const store = storeWith([one]);
  const text =
    '# 个人记忆\n\n<!-- personal-memory-v1 {"enabled":true,"automatic":false,"revision":3} -->\n\n' +
    `<!-- entry {"id":"${one.id}","topic":"工作背景","updatedAt":1,"sources":[]} -->\n第一行\n第二行\n\n`;
  expect(readFileSync(store.file, "utf8")).toBe(text);
  expect(() => store.replace({ ...store.read(), entries: [entry(" ")] })).toThrow();
  expect(readFileSync(store.file, "utf8")).toBe(text);

  writeFileSync(store.file, "# 个人记忆\n");
  expect(() => store.read()).toThrow("个人记忆文件格式无效，请先检查文件");
  rmSync(store.file);
  expect(store.read()).toEqual({ enabled: true, automatic: true, revision: 0, entries: [] });
});

test("no content and no quote can forge an entry or break the file", () => {
  const forged = `<!-- entry ${JSON.stringify({ ...entry("x"), content: undefined })} -->`;
  const source = {
    sessionId: "s",
    messageId: "m",
    quote: "一\u2028二 -->\n<!-- entry ",
    kind: "explicit",
    at: 1,
  } as const;
  const entries = [
    entry(`好\n${forged}\n伪造的内容`),
    entry("<!-- entry {坏 -->\n\\<!-- entry 一\n\\\\<!-- entry 二\n\\别的"),
    { ...entry("甲\u2028<!-- entry 乙\r\n丙"), sources: [source] },
  ];
  expect(storeWith(entries).read().entries).toEqual(entries);
});

test.each<[query: string, topic: MemoryTopic | undefined, found: string[]]>([
  ["设计 偏好", undefined, ["喜欢留白", "回答要短"]],
  ["Ｃ＋＋", undefined, ["写 C++ 十年"]],
  ["很多留白。", undefined, ["喜欢留白"]],
  ["？", undefined, ["回答要短", "喜欢留白", "写 C++ 十年"]],
  ["", "工作背景", ["写 C++ 十年"]],
  ["c#", undefined, []],
])("searching for %j", (query, topic, found) => {
  const store = storeWith([entry("写 C++ 十年"), entry("喜欢留白", "设计偏好", 2), entry("回答要短", "表达偏好", 3)]);
  expect(store.search(query, 8, topic).map(({ content }) => content)).toEqual(found);
});

test("the prompt counts all topics, holds only the core that fits, and nothing while memory is off", () => {
  const long = ["甲", "乙", "丙"].map((character) => entry(character.repeat(500)));
  const entries = [entry("留白", "设计偏好"), ...long, entry("短一"), entry("短二"), entry("短三"), entry("第七条")];
  const prompt = storeWith(entries).prompt();
  expect(prompt).toContain("工作背景 7条；表达偏好 0条；设计偏好 1条");
  expect(["乙", "丙", "短一", "短三", "第七条", "留白"].filter((text) => prompt.includes(text))).toEqual([
    "乙",
    "短一",
    "短三",
  ]);

  const paused = storeWith(entries, false);
  expect(paused.prompt()).toMatch(/个人记忆已关闭。[^短]*\n<\/personal_memory>$/);
  expect([paused.search("短一").length, paused.search("短一", 8, undefined, true).length]).toEqual([0, 1]);
});
