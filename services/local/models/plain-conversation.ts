// Writes a conversation so that the chat template of any model takes it. Servers for models of one's own refuse the
// whole request otherwise, and with it each later one of the same conversation.
import { createHash } from "node:crypto";
import type { ModelBody } from "./gateway.ts";

/** Stand where a template expects a message of the other side. They must not read as if somebody had said something. */
const FILLERS = { assistant: "（此处没有答复）", user: "（此处没有消息）" } as const;

/** `messages` are those of a request for chat completions. */
export function makeConversationPlain(messages: readonly ModelBody[]): ModelBody[] {
  const plain: ModelBody[] = [];
  /** Who has written the last text. Tool calls and their results aren't texts. */
  let spoke: string | undefined;
  for (const message of messages.map(withPlainContent).flatMap(oneCallEach)) {
    const { role, tool_calls } = message;
    const isText = role === "user" || (role === "assistant" && !tool_calls);
    if (!isText) {
      plain.push(message);
      continue;
    }
    const previous = plain.at(-1);
    if (previous?.role === role && !previous?.tool_calls) {
      plain[plain.length - 1] = { ...previous, content: join(previous?.content, message.content) };
      continue;
    }
    const other = role === "user" ? "assistant" : "user";
    if (spoke === role || (!spoke && role === "assistant")) plain.push({ role: other, content: FILLERS[other] });
    plain.push(message);
    spoke = role;
  }
  return plain;
}

/** Several calls of one message stand one after the other, each with its result. */
function oneCallEach(message: ModelBody, index: number, all: readonly ModelBody[]): ModelBody[] {
  const { role, tool_calls: calls } = message;
  if (role === "tool") {
    const isMoved = callsBefore(all, index).length > 1;
    return isMoved ? [] : [{ ...message, tool_call_id: shortId(message.tool_call_id) }];
  }
  if (!Array.isArray(calls) || calls.length === 0) return [message];
  const { reasoning_content: _thought, ...said } = message;
  return calls.flatMap((call: ModelBody, place) => {
    const first = place === 0 ? message : { ...said, content: null };
    const id = shortId(call.id);
    const single = { ...first, tool_calls: [{ ...call, id }] };
    if (calls.length === 1) return [single];
    const result = all.slice(index + 1).find(({ tool_call_id }) => tool_call_id === call.id);
    return result ? [single, { ...result, tool_call_id: id }] : [single];
  });
}

/** The calls of the message to which the result at this place belongs. */
function callsBefore(all: readonly ModelBody[], index: number): unknown[] {
  return all.slice(0, index).findLast(({ role }) => role !== "tool")?.tool_calls ?? [];
}

/** Some templates want nine letters or digits. Other models have given longer ones. */
function shortId(id: unknown): string {
  const given = String(id);
  return /^[a-zA-Z0-9]{9}$/.test(given) ? given : createHash("sha256").update(given).digest("hex").slice(0, 9);
}

/** Content without pictures as a text. */
function withPlainContent(message: ModelBody): ModelBody {
  const { content } = message;
  const isText = Array.isArray(content) && content.every(({ type }) => type === "text");
  return isText ? { ...message, content: content.map(({ text }) => text).join("\n") } : message;
}

function join(one: unknown, other: unknown): unknown {
  if (!one || !other) return one || other;
  if (typeof one === "string" && typeof other === "string") return `${one}\n\n${other}`;
  const parts = (content: unknown) => (Array.isArray(content) ? content : [{ type: "text", text: content }]);
  return [...parts(one), ...parts(other)];
}
