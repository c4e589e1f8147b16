import { expect, it } from "vitest";
import { createQueuedMessage } from "../../rules/queued-message.ts";
import { extractMentionTokens, splitMentionSegments } from "./mention-tokens.ts";
import { plainTextToParagraphHtml } from "./message-html.ts";
import { buildQueuedMessageTexts } from "./queued-messages.ts";

it("takes what is mentioned out of the text, and leaves files in it", () => {
  const text =
    "用 /skill:pdf，导出 看 @file:%E8%B5%84%E6%96%99/a%20b.md。再问 &agent:a1~%E5%B0%8F%E6%9D%8E 和 &agent:a1 还有#mcp:mail &session:s-1::%E6%97%A7";
  expect(extractMentionTokens(text)).toEqual({
    cleanedText: "用  看 @file:资料/a b.md。再问  和  还有",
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
  ["&session:01234567-89 &todo:t~%E4%B9%B0", ["[会话 01234567]", " ", "[买]"]],
  ["&agent:x&quote:abc", ["[专员]", "&quote:abc"]],
  ["", [""]],
])("shows the tokens of %j as chips", (text, expected) => {
  const shown = splitMentionSegments(text).map((part) => (part.type === "text" ? part.value : `[${part.label}]`));
  expect(shown).toEqual(expected);
});

it("puts the files and the quote of a waiting message before its text", () => {
  const block = "<attached_files>\n- a: /a\n</attached_files>\n\n";
  const message = createQueuedMessage("看 #mcp:mail", "q", 0, undefined, { fileReferenceBlock: block });
  expect(buildQueuedMessageTexts(message, "<quoted_file>x</quoted_file>\n\n")).toMatchObject({
    rawText: "<attached_files>\n- a: /a\n</attached_files>\n\n<quoted_file>x</quoted_file>\n\n看 #mcp:mail",
    sdkText: "<attached_files>\n- a: /a\n</attached_files>\n\n<quoted_file>x</quoted_file>\n\n看",
  });
  expect(buildQueuedMessageTexts({ ...message, text: "" }).rawText).toBe(block.trim());
});

it("writes a plain text as paragraphs", () => {
  expect(plainTextToParagraphHtml(" a<b\nc\n\n\nd ")).toBe("<p>a&lt;b<br>c</p><p>d</p>");
});
