// Sessions with any number of turns, and replies of any length, for measurements.
import type { SDKMessage, SDKUserMessage } from "@velmora/shared/types/agent-message.ts";
import { readTranscript, withOwnIds } from "../../fake-run.ts";
import replies from "../transcripts/replies.jsonl?raw";
import run from "../transcripts/run.jsonl?raw";

const REPLIES = readTranscript(replies);
const RUN = readTranscript(run).slice(1);
/** Every eighth turn uses tools. */
const ANSWERS = [...REPLIES.slice(0, -1).map((reply) => [reply]), RUN];

export function longTranscript(turns: number): SDKMessage[] {
  return Array.from({ length: turns }, (_, index) => [
    question(`第 ${index + 1} 问：接着整理下一段，可以吗？`),
    ...ANSWERS[index % ANSWERS.length]!,
  ]).flatMap(withOwnIds);
}

const question = (text: string): SDKUserMessage => ({
  type: "user",
  uuid: "question",
  parent_tool_use_id: null,
  message: { content: [{ type: "text", text }] },
});

/**
 * A reply with code, a table, formulas, diagrams, files and a picture. A longer one continues with text, tables and
 * code.
 */
export function longReply(length: number): string {
  const join = (...indexes: number[]) => indexes.map((index) => `${textOf(REPLIES[index]!)}\n\n`).join("");
  const further = join(0, 1, 3);
  return (join(3, 1, 2, 4, 5) + further.repeat(Math.ceil(length / further.length))).slice(0, length);
}

function textOf(message: SDKMessage): string {
  const [block] = message.type === "assistant" ? message.message.content : [];
  return block?.type === "text" ? block.text : "";
}
