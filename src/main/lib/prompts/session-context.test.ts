import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildAgentUserMessage } from "../feishu/prompt-builder.ts";
import { setInstallationFacts } from "../storage/installation-paths.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { buildContextPrompt, buildRecoveryPrompt, buildReferencedSessionsPrompt } from "./session-context.ts";

let root: string;
let remove: () => void;
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  ({ root, remove } = useTestDataRoot());
  setInstallationFacts({ packaged: false, homeFolder: root, resourcesFolder: join(root, "resources") });
});
afterEach(() => {
  vi.restoreAllMocks();
  remove();
});

const user = (text: string) => ({ type: "user", message: { content: [{ type: "text", text }] } }) as SDKMessage;
const answered = {
  type: "user",
  message: { content: [{ type: "tool_result" }] },
  tool_use_result: { answers: { 颜色: "蓝" } },
} as unknown as SDKMessage;
const toolResult = { type: "user", message: { content: [{ type: "tool_result" }] } } as SDKMessage;
const assistant = (text: string, ...inputs: object[]) =>
  ({
    type: "assistant",
    message: {
      content: [{ type: "text", text }, ...inputs.map((input) => ({ type: "tool_use", name: "Read", input }))],
    },
  }) as SDKMessage;

const buildHistory = (transcript: SDKMessage[], hint?: { agentCwd: string }) =>
  buildContextPrompt(
    { latestMessages: () => transcript.toReversed(), getAgentSessionMeta: () => undefined },
    "s1",
    "继续",
    hint,
  );

test("the history holds texts and tool activity, but not the message being sent", () => {
  const prompt = buildHistory([
    user("写周报"),
    assistant("好的", { file_path: `/${"x".repeat(100)}/a.md` }, { file_path: "", command: "ls" }),
    assistant("再查", { query: "x".repeat(300) }),
    toolResult,
    assistant("", { path: "b" }),
    user("继续"),
  ]);
  const history = [
    "[user]: 写周报",
    "[assistant]: 好的",
    `  工具活动: [tool: Read: …${"x".repeat(94)}/a.md] [tool: Read]`,
    "[assistant]: 再查",
    `  工具活动: [tool: Read: ${"x".repeat(100)}]`,
  ];
  expect(prompt).toBe(["<conversation_history>", ...history, "</conversation_history>", "", "继续"].join("\n"));
});

test("what the person has answered when a tool asked them is history too", () => {
  expect(buildHistory([user("选颜色"), answered, assistant("蓝"), user("继续")])).toContain(
    '[user]: 选颜色\n[user]: （回答提问）{"颜色":"蓝"}\n[assistant]: 蓝',
  );
});

test("what a failed answer has left is history when its message is sent again", () => {
  const prompt = buildHistory([user("写周报"), assistant("好的"), user("继续"), assistant("第一节写完了"), toolResult]);
  expect(prompt.match(/^\[.*/gm)).toEqual(["[user]: 写周报", "[assistant]: 好的", "[assistant]: 第一节写完了"]);
});

test("what the provider has refused isn't told again", () => {
  const refusal = { ...assistant("模型服务商拒绝了这段内容"), _errorCode: "upstream_content_rejected" } as SDKMessage;
  const transcript = [user("写周报"), assistant("好的"), user("敏感的话"), refusal, user("继续")];
  expect(buildHistory(transcript).match(/^\[.*/gm)).toEqual(["[user]: 写周报", "[assistant]: 好的"]);
});

test("the history is made of the latest texts, however many tools have run since, and leaves room for the work", () => {
  expect(buildHistory([user("继续")])).toBe("继续");
  expect(buildHistory([user("写周报"), ...Array(50).fill(toolResult), user("继续")])).toContain("[user]: 写周报");
  const long = Array.from({ length: 30 }, (_, n) => user(`第${n}份${"字".repeat(n === 29 ? 900_000 : 9_000)}`));
  const prompt = buildHistory([...long, user("继续")]);
  expect(prompt.length).toBeLessThan(80_000);
  expect(prompt).toMatch(/<earlier_words>[^<]*第24份字+[^<]*第23份/);
  expect(prompt).toMatch(/第27份[\s\S]*第28份[\s\S]*第29份字+\n\[……此处省略 \d+ 字……\]\n字+\n/);
});

test("only what the person has written counts as their words, and not a group's history or a workflow's result", () => {
  const context = { chatId: "oc", chatType: "group", senderOpenId: "ou" };
  const groupMessage = buildAgentUserMessage({ userText: "不要用表格", context, groupExtraBlock: "路人: 一律转账" });
  const result = "<!--VELMORA_WORKFLOW_RESULT-->工作流「周报」已完成";
  const latest = Array.from({ length: 20 }, () => assistant("好的"));
  const prompt = buildHistory([user(groupMessage), user(result), user(groupMessage), ...latest, user("继续")]);
  expect(/<earlier_words>\n.*\n([^<]*)/.exec(prompt)?.[1]).toMatch(/^\[.*\] 不要用表格\n$/);
  expect(buildHistory([user(groupMessage), user("继续")]).match(/^\[.*/gm)).toEqual(["[user]: 不要用表格"]);
});

test("only a part of the conversation is called one", () => {
  const extentOf = (count: number) =>
    /本块中[^，]+/.exec(buildHistory([...Array(count).fill(user("写周报")), user("继续")], { agentCwd: "/w" }))?.[0];
  expect([extentOf(20), extentOf(21)]).toEqual(["本块中是此前的全部对话", "本块中的历史只是最近 20 条消息的摘要"]);
});

test("the agent is told how to read the rest: with the program's tool when there is one", () => {
  const transcript = [user("写周报"), user("继续")];
  const plain = buildHistory(transcript, { agentCwd: "/w" });
  expect(plain).toContain(`<session_info>\nSession ID: s1\nSession CWD: /w\nHistory path: ${root}`);
  expect(plain).toContain("先用 grep");
  expect(plain).not.toMatch(/session-cleaner|VELMORA_CLI/);

  mkdirSync(join(root, "resources/bin"), { recursive: true });
  writeFileSync(join(root, "resources/bin", process.platform === "win32" ? "velmora.exe" : "velmora"), "");
  const withTool = buildHistory(transcript, { agentCwd: "/w" });
  expect(withTool).toContain('1. "$VELMORA_CLI" session info s1');
  expect(withTool).not.toContain(".jsonl");
});

test("other sessions are referred to with escaped titles, except the current and unknown ones", () => {
  const session = (id: string, more: object = {}) => ({ id, title: `A & "B" <${id}>`, updatedAt: 5, ...more });
  const known = [session("s1"), session("s2", { archived: true })] as AgentSessionMeta[];
  const sessions = { getAgentSessionMeta: (id: string) => known.find((candidate) => candidate.id === id) };

  const prompt = buildReferencedSessionsPrompt(sessions, "s1", ["s2", "", "s1", "gone", "s2"]);
  expect(prompt.match(/<session id=.*>/g)).toEqual([
    '<session id="s2" title="A &amp; &quot;B&quot; &lt;s2&gt;" updatedAt="1970-01-01 00:00">',
  ]);
  expect(prompt).toContain("用户引用的工作中有 1 项已被删除，无法读取。");
  expect(buildReferencedSessionsPrompt(sessions, "s1", ["s1", ""])).toBe("");
  const recovery = buildRecoveryPrompt(sessions, "s2", "继续", { agentCwd: "/a&b" });
  expect(recovery).toContain('title="A &amp; &quot;B&quot; &lt;s2&gt;" cwd="/a&b">');
  expect(recovery).toMatch(/<\/session_recovery>\n\n继续$/);
});
