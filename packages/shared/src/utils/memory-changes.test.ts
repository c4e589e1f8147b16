import { expect, test } from "vitest";
import type { SDKMessage } from "../types/agent-message.ts";
import { describeMemoryChanges } from "./memory-changes.ts";

test("only changes by the tools for the memory are reported", () => {
  const calls = ["memory_write", "mcp__notes__write", "memory_update", "memory_delete"];
  const result = (name: string, content?: string, before?: string) => ({
    type: "user",
    message: { content: [{ type: "tool_result", tool_use_id: name }] },
    tool_use_result: content && { entry: { content }, before },
  });
  const messages = [
    { type: "assistant", message: { content: calls.map((name) => ({ type: "tool_use", id: name, name })) } },
    result("memory_write", "对花生过敏"),
    result("mcp__notes__write", "别的"),
    result("memory_update"),
    result("memory_update", "住在杭州", "住在上海"),
    result("memory_delete", "对虾过敏"),
  ] as SDKMessage[];
  expect(describeMemoryChanges(messages)).toEqual([
    "已存入个人记忆：对花生过敏",
    "已更正个人记忆：住在杭州（原来是：住在上海）",
    "已从个人记忆中删除：对虾过敏",
  ]);
});
