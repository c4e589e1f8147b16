import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { AgentMessage } from "../../agent-loop/agent-loop.ts";
import { ProjectInstructionScopeController } from "./instruction-scope.ts";

const resultOf = (toolCallId: string): AgentMessage => ({
  role: "toolResult",
  toolCallId,
  toolName: "read",
  content: [{ type: "text", text: "refused" }],
  isError: true,
  timestamp: 1,
});
const textsOf = (message: AgentMessage) =>
  message.role === "toolResult" ? message.content.map((block) => (block.type === "text" ? block.text : "")) : [];

test("rules are told once, and again when they have changed or a compaction has removed them", () => {
  const projectRoot = mkdtempSync(join(tmpdir(), "scope-"));
  onTestFinished(() => rmSync(projectRoot, { recursive: true }));
  mkdirSync(join(projectRoot, "a"));
  const rules = join(projectRoot, "a/AGENTS.md");
  writeFileSync(rules, "first");
  const scope = new ProjectInstructionScopeController({ projectRoot, cwd: projectRoot, initialSources: [] });
  const isRefused = (toolCallId: string, toolName = "read", path = "a/x.txt") =>
    scope.beforeToolCall({ toolCallId, toolName, input: { path } }) !== undefined;
  const told = (...ids: string[]) =>
    scope.attachInstructions(ids.map(resultOf)).map((message) => textsOf(message)[1] ?? "");

  expect([isRefused("c1"), isRefused("c2"), isRefused("c3", "bash"), isRefused("c4", "ls", "..")]).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(told("c1", "c2")).toEqual([expect.stringContaining('scope="a" kind="AGENTS.md"'), ""]);
  expect(isRefused("c5", "grep", "a")).toBe(false);

  writeFileSync(rules, "second");
  expect(isRefused("c6")).toBe(true);
  expect(told("c1", "c2", "c6")).toEqual([expect.stringContaining("first"), "", expect.stringContaining("second")]);
  expect(isRefused("c7")).toBe(false);

  told("c7");
  expect(isRefused("c8")).toBe(true);

  // What the agent has written itself isn't news to it, as long as the conversation holds the call.
  told("c8");
  for (const [id, toolName] of [
    ["w1", "edit"],
    ["w2", "bash"],
  ] as const) {
    const call = { toolCallId: id, toolName, input: { path: "AGENTS.md" } };
    expect(scope.beforeToolCall(call)).toBeUndefined();
    writeFileSync(join(projectRoot, "AGENTS.md"), id);
    scope.afterToolCall(call);
    expect(isRefused("c9", "read", "x.txt")).toBe(false);
    told("c8", "w1", "w2");
    expect(isRefused("c9", "read", "x.txt")).toBe(false);
  }
  told("c8");
  expect(isRefused("c10", "read", "x.txt")).toBe(true);
});
