import { expect, it } from "vitest";
import {
  extractMentionTokens,
  nameMentions,
  nameReferences,
  splitMentionSegments,
  tellMentions,
} from "./mention-tokens.ts";

it("takes what is mentioned out of the text, and leaves files, sessions and specialists in it", () => {
  const text =
    "用 /skill:pdf，导出 看 @file:%E8%B5%84%E6%96%99/a%20b.md。再问 &agent:a1~%E5%B0%8F%E6%9D%8E 和 &agent:a1 还有#mcp:mail &session:s-1::%E6%97%A7";
  expect(extractMentionTokens(text)).toEqual({
    cleanedText:
      "用  看 @file:资料/a b.md。再问 &agent:a1~%E5%B0%8F%E6%9D%8E 和 &agent:a1 还有 &session:s-1::%E6%97%A7",
    mentionedSkills: ["pdf，导出"],
    mentionedMcpServers: ["mail"],
    mentionedSessionIds: ["s-1"],
    mentionedTodoIds: [],
    mentionedCalendarEventIds: [],
    mentionedAgentIds: ["a1"],
  });
});

it.each([
  ["看@file:docs/a%20b.md，好", ["看", "[a b.md]", "，好"]],
  ["@file:100%.txt", ["[100%.txt]"]],
  ["&session:01234567-89 &todo:t~%E4%B9%B0", ["[工作 01234567]", " ", "[买]"]],
  ["&agent:x&quote:abc", ["[专员]", "&quote:abc"]],
  ["", [""]],
])("shows the tokens of %j as chips", (text, expected) => {
  const shown = splitMentionSegments(text).map((part) => (part.type === "text" ? part.value : `[${part.label}]`));
  expect(shown).toEqual(expected);
});

it("puts names where the chips of a message stood", () => {
  const text = "看 @file:%2Fhome%2F%E6%9E%97%2Fa%20b.md，问 &agent:a1~%E5%B0%8F%E6%9D%8E，像 &session:s-1 那样";
  const titleOf = (id: string) => (id === "s-1" ? "圣诞方案" : undefined);
  expect(tellMentions(text, titleOf)).toBe("看 @file:/home/林/a b.md，问 @小李，像 「圣诞方案」 那样");
  expect(nameReferences("把&session:s-1 抄到&session:s-2 里，/skill:pdf", titleOf)).toBe(
    "把「圣诞方案」 抄到「工作 s-2」 里，/skill:pdf",
  );
  expect(nameMentions(text)).toBe("看 @a b.md，问 @小李，像 工作 s-1 那样");
  expect(nameMentions(text, (id) => `“${id}”`)).toBe("看 @a b.md，问 @小李，像 “s-1” 那样");
});
