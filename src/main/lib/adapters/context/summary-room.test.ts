import { expect, test } from "vitest";
import type { AgentMessage } from "../../agent-loop/agent-loop.ts";
import { fitIntoWindow } from "./summary-room.ts";

const user = (content: string) => ({ role: "user", content, timestamp: 1 }) as AgentMessage;
const reply = (text: string, written: string) =>
  ({
    role: "assistant",
    content: [
      { type: "text", text },
      { type: "toolCall", id: "c", name: "write", arguments: { path: "a.md", content: written } },
    ],
  }) as AgentMessage;

test("a conversation that a smaller model couldn't summarise loses the middle of its longest texts", () => {
  const long = `始${"字".repeat(20_000)}终`;
  const messages = [user("记住 K7"), reply(long, long), user(long), user("words ".repeat(500))];
  expect(fitIntoWindow(messages, 100_000)).toBe(messages);
  const fitted = fitIntoWindow(messages, 10_000);
  const text = JSON.stringify(fitted);
  // With seven tenths of a token for each character, and a quarter for each letter.
  expect(text.match(/[字始终]/g)!.length * 0.7 + 750).toBeLessThan(7_600);
  expect(text.match(/始字+[^字]+省略[^字]+字+终/g)).toHaveLength(3);
  expect([fitted[0], fitted[3]]).toEqual([messages[0], messages[3]]);
});
