import { appendFileSync } from "node:fs";
import { PERSONAL_DEFAULT_AGENT_SESSION_TITLE } from "@velmora/shared/config/session-titles.ts";
import { expect, test } from "vitest";
import { getAgentSessionMessagesPath } from "../storage/config-paths.ts";
import { assistantLine, openTestSessions, readText, userLine, writeIndex, writeLines } from "./test-sessions.ts";

const LIMIT = 262_144;

function openSession(title = "A") {
  const sessions = openTestSessions();
  writeIndex({ version: 2, sessions: [{ id: "s1", title, createdAt: 1, updatedAt: 1 }] });
  return sessions;
}

test("messages come back as they were appended, and a line that a crash cut off costs only itself", () => {
  using sessions = openSession();
  const [first, second] = [userLine("u1"), assistantLine("a1")];
  sessions.appendSDKMessages("s1", [first]);
  appendFileSync(getAgentSessionMessagesPath("s1"), '{"type":"assis');
  sessions.appendSDKMessages("s1", [second]);
  expect(sessions.getAgentSessionSDKMessages("s1")).toEqual([first, second]);
});

test("nothing is appended for a session that is unknown or being deleted", () => {
  using sessions = openSession();
  sessions.markAgentSessionDeleting("s1");
  sessions.appendSDKMessages("s1", [userLine("u1")]);
  sessions.appendSDKMessages("s2", [userLine("u1")]);
  expect([...sessions.getAgentSessionSDKMessages("s1"), ...sessions.getAgentSessionSDKMessages("s2")]).toEqual([]);
  expect(sessions.usage).toEqual([]);
});

test("a line is cut only beyond the limit", () => {
  using sessions = openSession();
  const overhead = JSON.stringify(userLine("u1", "")).length;
  const question = "what is this?";
  const text = "a".repeat(LIMIT - overhead - question.length) + question;
  const image = { type: "image" as const, data: "b".repeat(10), mimeType: "image/png" };
  const long = {
    ...userLine("u3"),
    message: {
      content: [
        { type: "tool_result" as const, tool_use_id: "t", content: [image] },
        { type: "text" as const, text },
      ],
    },
  };
  sessions.appendSDKMessages("s1", [userLine("u1", text), userLine("u2", `a${text}`), long]);
  const [fits, cut, withImage] = sessions.getAgentSessionSDKMessages("s1");
  expect(fits).toEqual(userLine("u1", text));
  const note = "\n[内容已截断: 原始 256K chars 超出存储限制]";
  const [start, end] = (cut as ReturnType<typeof userLine>).message.content[0]!.text.split(note);
  expect([start!.length + end!.length > LIMIT / 2, end!.endsWith(question)]).toEqual([true, true]);
  const result = { type: "tool_result" as const, tool_use_id: "t", content: text };
  sessions.appendSDKMessages("s1", [{ ...userLine("u4"), message: { content: [result] } }]);
  expect(sessions.getAgentSessionSDKMessages("s1").at(-1)).toMatchObject({
    message: { content: [{ content: "a".repeat(2000) + note }] },
  });
  expect(withImage).toMatchObject({
    message: { content: [{ content: [{ type: "image", _truncated: true, _originalLength: 10 }] }, {}] },
  });
});

test("lines of the older form read as messages", () => {
  using sessions = openSession();
  const line = { id: "1", content: "text", createdAt: 5 };
  writeLines("s1", [
    { ...line, role: "user" },
    { ...line, role: "assistant", model: "m" },
    { ...line, role: "status", errorCode: "rate_limited", errorTitle: "T" },
    { ...line, role: "note" },
  ]);
  const content = [{ type: "text", text: "text" }];
  expect(sessions.getAgentSessionSDKMessages("s1")).toMatchObject([
    { type: "user", message: { content }, _legacy: true, _createdAt: 5 },
    { type: "assistant", message: { content, model: "m" } },
    { type: "assistant", error: { message: "text", errorType: "rate_limited" }, _errorTitle: "T" },
    { type: "system", subtype: "init" },
  ]);
  sessions.appendAgentMessage("s1", { ...line, role: "user" });
  expect(sessions.getAgentSessionSDKMessages("s1")).toHaveLength(5);
  expect(sessions.getAgentSessionMeta("s1")?.updatedAt).toBeGreaterThan(1);
});

test("rewrites take the right message out", () => {
  using sessions = openSession();
  const error = { ...assistantLine("e1"), error: { message: "x", errorType: "network_error" } };
  const lines = [userLine("u1"), assistantLine("a1"), userLine("u1"), error];
  const uuids = () => sessions.getAgentSessionSDKMessages("s1").map((message) => message.uuid);
  writeLines("s1", lines);
  expect(sessions.removeSDKErrorMessage("s1", "a1")).toBe(false);
  expect(sessions.removeSDKErrorMessage("s1", "e1")).toBe(true);
  expect(uuids()).toEqual(["u1", "a1", "u1"]);
  sessions.removeSDKMessageByUuid("s1", "u1");
  expect(uuids()).toEqual(["u1", "a1"]);
  writeLines("s1", lines);
  expect(sessions.truncateSDKMessages("s1", "u1")).toHaveLength(1);
  expect(uuids()).toEqual(["u1"]);
  expect(() => sessions.truncateSDKMessages("s1", "a1")).toThrow("未找到 uuid=a1");
});

test("a line that can't be read hinders no rewrite, and keeps its place in it", () => {
  using sessions = openSession();
  const error = { ...assistantLine("e1"), error: { message: "x", errorType: "network_error" } };
  const [first, cutOff, answer] = [
    JSON.stringify(userLine("u1")),
    `{"type":"assis\0\0`,
    JSON.stringify(assistantLine("a1")),
  ];
  writeLines("s1", [first, cutOff, answer, error, userLine("u2")]);
  const holds = () => readText("s1").trim().split("\n");
  expect(sessions.removeSDKErrorMessage("s1", "e1")).toBe(true);
  sessions.removeSDKMessageByUuid("s1", "u2");
  expect(holds()).toEqual([first, cutOff, answer]);
  expect(sessions.truncateSDKMessages("s1", "a1")).toEqual([userLine("u1"), assistantLine("a1")]);
  expect(holds()).toEqual([first, cutOff, answer]);
});

test("a user message is found by its uuid alone", () => {
  using sessions = openSession();
  writeLines("s1", [userLine("u1", 'says "uuid":"u2"'), assistantLine("u2"), userLine("u3", "u1")]);
  expect(["u1", "u2", "u3", "u4"].map((uuid) => sessions.hasUserMessage("s1", uuid))).toEqual([
    true,
    false,
    true,
    false,
  ]);
});

test("a long transcript is read from its end, and changed there, with no line torn at the border of two blocks", async () => {
  using sessions = openSession();
  const lines = Array.from({ length: 90 }, (_, n) => userLine(`u${n}`, "第三季度".repeat(n === 40 ? 60_000 : n * 100)));
  writeLines("s1", ["{ damaged", ...lines, ""]);
  expect([...sessions.latestMessages("s1")]).toEqual(lines.toReversed());
  expect(sessions.messagesSince("s1", "u38")).toEqual(lines.slice(38));
  for (const [uuid, first] of [
    ["u38", 38],
    ["gone", 0],
  ] as const) {
    const since: unknown[] = [];
    for await (const message of sessions.readMessages("s1", uuid)) since.push(message);
    expect(since).toEqual(lines.slice(first));
  }
  for (const { uuid } of lines) expect(await sessions.searchUserMessage("s1", uuid)).toBe(true);
  expect(await sessions.searchUserMessage("s1", "u90")).toBe(false);
  sessions.insertSDKMessagesBefore("s1", "u40", [assistantLine("a1")]);
  sessions.removeSDKMessageByUuid("s1", "u41");
  const changed = [...lines.slice(0, 40), assistantLine("a1"), lines[40], ...lines.slice(42)];
  expect(sessions.getAgentSessionSDKMessages("s1")).toEqual(changed);
});

test.each(["../s1", "a/b", "..", ""])("the id %j reaches no file outside the sessions' folder", (id) => {
  using sessions = openSession();
  expect(() => sessions.truncateSDKMessages(id, "u1")).toThrow("名称不合法");
  expect(sessions.getAgentSessionSDKMessages(id)).toEqual([]);
});

test("searching finds the first match of a session, and who said it", async () => {
  using sessions = openSession();
  // With a character that ends a line for some.
  const before = `\u2028${"x".repeat(50)}`;
  writeLines("s1", ["{ damaged", userLine("u1", `${before}Needle${"x".repeat(50)}`), assistantLine("a1", "needle")]);
  expect(await sessions.searchAgentSessionMessages("needle")).toEqual([
    {
      sessionId: "s1",
      sessionTitle: "A",
      messageId: "u1",
      role: "user",
      archived: undefined,
      snippet: `...${"x".repeat(40)}Needle${"x".repeat(40)}...`,
      matchStart: 43,
      matchLength: 6,
    },
  ]);
  expect(await sessions.searchAgentSessionMessages("n")).toEqual([]);
});

test("what a search has found reads as the person wrote it", async () => {
  using sessions = openSession();
  const said =
    "<attached_files>\n- 报价.csv: /home/lin/报价.csv\n</attached_files>\n\n用 /skill:%E8%A1%A8%E6%A0%BC 核对库存";
  writeLines("s1", [userLine("u1", `${said}\n<!--VELMORA_SCHEDULED_RUN-->`)]);
  expect(await sessions.searchAgentSessionMessages("库存")).toMatchObject([
    { snippet: "📎 报价.csv\n用 表格 核对库存" },
  ]);
});

test("the words of a search may stand in the title and in several messages", async () => {
  using sessions = openSession("Christmas");
  writeLines("s1", [userLine("u1", "the budget is 500"), userLine("u2", "no nuts, and mind the budget")]);
  const find = async (query: string) => {
    const hits = await sessions.searchAgentSessionMessages(query);
    return hits.map(({ messageId, snippet, matchStart, matchLength }) => [
      messageId,
      snippet.slice(matchStart, matchStart + matchLength),
    ]);
  };
  expect(await find("budget NUTS christmas")).toEqual([["u2", "budget"]]);
  expect(await find("budget easter")).toEqual([]);
});

test("sessions to refer to are found by title first, then by what was said", async () => {
  using sessions = openSession();
  const session = { createdAt: 1, updatedAt: 1 };
  writeIndex({
    version: 2,
    sessions: [
      { ...session, id: "s1", title: "Notes", workspaceId: "w1" },
      { ...session, id: "s2", title: "Other", updatedAt: 2 },
      { ...session, id: "s3", title: "Notes", archived: true },
      { ...session, id: "unused", title: PERSONAL_DEFAULT_AGENT_SESSION_TITLE, updatedAt: 3 },
    ],
  });
  writeLines("s2", [userLine("u1", "my notes")]);
  const find = async (input: object) => {
    const found = await sessions.searchAgentSessionReferences(input);
    return found.map(({ sessionId, matchSource, workspaceSlug }) => [sessionId, matchSource, workspaceSlug]);
  };
  // Also those that were put away.
  expect(await find({ query: "NOTES" })).toEqual([
    ["s2", "message", undefined],
    ["s1", "title", "site"],
    ["s3", "title", undefined],
  ]);
  expect(await find({ limit: 1 })).toEqual([["s2", "recent", undefined]]);
  expect(await find({ query: "n", workspaceId: "w1" })).toEqual([["s1", "title", "site"]]);
  expect(await find({ workspaceId: "w1", excludeSessionId: "s1" })).toEqual([]);
});
