import { describeDecision } from "@velmora/session-core/decisions.ts";
import { estimateTokens } from "@velmora/shared/utils/estimate-tokens.ts";
import { expect, test } from "vitest";
import { earlierWordsExtension, writeEarlierWords } from "./earlier-words.ts";
import { OpenRequests } from "./open-requests.ts";

const WINDOW = 40_000;
const DAY = 86_400_000;

const tell = (...texts: string[]) => {
  const newestFirst = texts.map((text, index) => ({ at: index * DAY, text })).reverse();
  return writeEarlierWords(newestFirst, WINDOW);
};
const mail = (n: number) => `第${n}封邮件：${"请不要误会。它早上吃了半碗。下午吐了。".repeat(150)}`;

test("pasted mails don't push out what a person has said before and around them", () => {
  const answer = describeDecision("", { answers: { 颜色: "蓝" } })!;
  const plan = describeDecision("", { approved: true, input: { plan: `计划${"步".repeat(900)}` } })!;
  const ban = "永远不要改我的原始文件";
  const rules = Array.from(
    { length: 10 },
    (_, n) => `${n + 1}. 第${n + 1}类短信一律不超过六十个字，只写宠物的名字`,
  ).join("\n");
  const around = `回一下这封\n${mail(0)}\n\n此致\n\n他以后的邮件先给我看`;
  const told = tell(ban, rules, answer, around, plan, ...Array.from({ length: 60 }, (_, n) => mail(n + 1)));
  expect(told).toMatch(
    /第60封[\s\S]*计划步+\n[\s\S]*回一下这封[^[]*\[……此处省略……\]\s*他以后的邮件先给我看\n[\s\S]*蓝[\s\S]*第5类[\s\S]*第10类[\s\S]*永远/,
  );
  expect(estimateTokens(told)).toBeLessThan(WINDOW * 0.11);
});

test("an answer isn't told twice after an interruption, when the transcript calls it as old as its request", async () => {
  const timestamp = new Date(DAY).toISOString();
  const details = { answers: { 颜色: "蓝" } };
  const branch = [
    { id: "a", type: "message", timestamp, message: { role: "toolResult", content: [], details, timestamp: DAY } },
    { id: "c", type: "compaction", timestamp, firstKeptEntryId: "c" },
  ];
  const said = { uuid: "u", text: describeDecision("", details)!, at: DAY - 1 };
  const handlers = new Map<string, (event: object, context: object) => Promise<{ messages: { content: unknown }[] }>>();
  earlierWordsExtension({
    contextWindow: WINDOW,
    startedAt: 2 * DAY,
    requests: new OpenRequests(),
    saidMessages: async () => [said],
  })({ on: (name: string, handler: never) => handlers.set(name, handler) } as never);
  const sessionManager = { getBranch: () => branch };
  const told = await handlers.get("context_with_system")!(
    { messages: [{ role: "compactionSummary" }] },
    { sessionManager },
  );
  expect(JSON.stringify(told.messages[1]!.content).match(/回答提问/g)).toHaveLength(1);
});

test("of more short messages than there is room for, those stay that may hold for good", () => {
  const small = Array.from({ length: 400 }, (_, n) => `把第${n}张表格发给李医生看看`);
  const told = tell("猫和狗的预约从今天起隔开二十分钟", "先排今天的表", ...small);
  expect(told).toMatch(/第399张[\s\S]*隔开二十分钟/);
  expect(told).not.toContain("先排今天的表");
});
