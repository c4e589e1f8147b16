// Reads a model request for the built-in model, in any of the protocols: the person's text, the tools that were called
// with their results, and the available tools.
import { taskText } from "@velmora/shared/utils/task-text.ts";
import type { ModelBody } from "../models/gateway.ts";
import type { ModelProtocol } from "../models/model-protocols.ts";
import { toolsOf } from "../models/provider-rules.ts";

export interface ToolCall {
  id: string;
  name: string;
  args: Record<string, unknown>;
}

export type Turn =
  | { role: "person"; text: string }
  | { role: "model"; text: string; calls: ToolCall[] }
  | { role: "tool"; callId: string; text: string; failed: boolean };

export interface Conversation {
  system: string;
  turns: Turn[];
  /** The names of the tools, each with those of its parameters. */
  tools: Map<string, string[]>;
}

export function readConversation(protocol: ModelProtocol, body: ModelBody): Conversation {
  return { system: systemText(body), turns: TURNS[protocol](body), tools: readTools(protocol, body) };
}

/** Some protocols have a field for it, others a message. */
function systemText({ system, instructions, messages, input }: ModelBody): string {
  const own = [...list(messages), ...list(input)].filter(({ role }) => role === "system" || role === "developer");
  return [system ?? instructions, ...own.map(({ content }) => content)].map(textOf).filter(Boolean).join("\n\n");
}

function readTools(protocol: ModelProtocol, body: ModelBody): Conversation["tools"] {
  return new Map(toolsOf({ protocol, body }).map(({ name, schema }) => [name, Object.keys(schema?.properties ?? {})]));
}

// biome-ignore lint/suspicious/noExplicitAny: pieces of bodies of three protocols
type Piece = Record<string, any>;

function list(value: unknown): Piece[] {
  return Array.isArray(value) ? value : [];
}

/** The text without pictures and tool calls. */
function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  return list(content)
    .flatMap((part) => (typeof part.text === "string" ? [part.text] : []))
    .join("\n");
}

/** Context that some runs put before everything else. */
const LEADING_CONTEXT = /^\s*(?:<(conversation_history|session_recovery)>[\s\S]*<\/\1>\s*)+/;
/** Context between the program's own text and the person's. */
const MORE_CONTEXT =
  /^(?:<(mentioned_specialists|mentioned_tools|referenced_sessions|specialist_results)>[\s\S]*?<\/\1>\s*)+/;

function personTurn(content: unknown): Turn[] {
  const text = taskText(textOf(content).replace(LEADING_CONTEXT, "")).replace(MORE_CONTEXT, "").trim();
  return text ? [{ role: "person", text }] : [];
}

const TURNS: Record<ModelProtocol, (body: ModelBody) => Turn[]> = {
  anthropic: (body) =>
    list(body.messages).flatMap((message): Turn[] => {
      if (message.role === "system") return [];
      if (message.role === "assistant") {
        const calls = list(message.content).filter((part) => part.type === "tool_use");
        return [
          {
            role: "model",
            text: textOf(message.content),
            calls: calls.map(({ id, name, input }) => ({ id, name, args: input ?? {} })),
          },
        ];
      }
      const results = list(message.content).filter((part) => part.type === "tool_result");
      if (results.length === 0) return personTurn(message.content);
      // Text beside results was added by the program, such as the instructions of a folder.
      return results.map((part) => ({
        role: "tool",
        callId: part.tool_use_id,
        text: textOf(part.content),
        failed: part.is_error === true,
      }));
    }),

  openai: (body) =>
    list(body.messages).flatMap((message): Turn[] => {
      if (message.role === "user") return personTurn(message.content);
      if (message.role === "tool") {
        return [{ role: "tool", callId: message.tool_call_id, text: textOf(message.content), failed: false }];
      }
      if (message.role !== "assistant") return [];
      const calls = list(message.tool_calls).map(({ id, function: called }) => callOf(id, called));
      return [{ role: "model", text: textOf(message.content), calls }];
    }),

  "openai-responses": (body) => {
    if (typeof body.input === "string") return personTurn(body.input);
    return list(body.input).flatMap((item): Turn[] => {
      if (item.type === "function_call") return [{ role: "model", text: "", calls: [callOf(item.call_id, item)] }];
      if (item.type === "function_call_output") {
        return [{ role: "tool", callId: item.call_id, text: textOf(item.output), failed: false }];
      }
      if (item.role === "user") return personTurn(item.content);
      return item.role === "assistant" ? [{ role: "model", text: textOf(item.content), calls: [] }] : [];
    });
  },
};

function callOf(id: string, called: Piece): ToolCall {
  return { id, name: called.name, args: JSON.parse(called.arguments || "{}") };
}
