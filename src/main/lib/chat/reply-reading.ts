// Reads what a model has written to a chat as it was meant: its thoughts, and calls of tools that came as a text. Sessions
// follow the same rules (`adapters/requests/answer-reading.ts`).
import { randomUUID } from "node:crypto";
import type {
  ProviderStreamResult,
  ProviderToolCall,
  ProviderToolDefinition,
} from "@velmora/shared/types/provider-adapter.ts";
import { findTool, readArguments } from "@velmora/shared/utils/answers/tool-names.ts";
import { mayMeanMore, readCalls, withoutBegunCall } from "@velmora/shared/utils/answers/written-calls.ts";
import { readThoughts } from "@velmora/shared/utils/answers/written-thoughts.ts";

export interface ReadReply extends ProviderStreamResult {
  /** Why a call that came as a text can't be carried out, for the model. */
  fault?: string;
}

/** `content` stays as the model wrote it, but for the calls, since it gets that back. */
export function readReply(
  said: ProviderStreamResult,
  tools: readonly ProviderToolDefinition[],
  heard: () => string[],
  marksOnly: boolean,
): ReadReply {
  if (said.toolCalls.length > 0) {
    const toolCalls = said.toolCalls.map((call): ProviderToolCall => {
      const tool = findTool(call.name, tools);
      return tool ? { ...call, name: tool.name, arguments: readArguments(tool, call.arguments) } : call;
    });
    return { ...said, toolCalls };
  }
  if (tools.length === 0) return said;
  const { text } = readThoughts(said.content);
  const written = said.stopReason === "max_tokens" ? undefined : readCalls(text, tools, heard, marksOnly);
  if (!written) return said;
  const content = said.content.slice(0, said.content.length - text.length) + written.text;
  const toolCalls = written.calls.map((call) => ({ id: `call_${randomUUID().slice(0, 8)}`, metadata: {}, ...call }));
  return { ...said, content, toolCalls, stopReason: "tool_use", fault: written.fault };
}

export interface LiveListener {
  /** `back` is how many letters at the end of the text so far this replaces. */
  onText(delta: string, back?: number): void;
  onReasoning(delta: string): void;
}

export interface LiveAnswer {
  add(delta: string): void;
  /** What seemed to become a call, and is none, is shown now. */
  end(answer: ReadReply): void;
}

/** Shows an answer while it comes: thoughts as such, and nothing that may become a call. */
export function showLive({ onText, onReasoning }: LiveListener, tools: readonly ProviderToolDefinition[]): LiveAnswer {
  let raw = "";
  let isSpecial = false;
  const shown = { text: "", thinking: "" };
  const show = (thinking: string, text: string) => {
    if (thinking.length > shown.thinking.length) onReasoning(thinking.slice(shown.thinking.length));
    if (text.startsWith(shown.text)) {
      if (text.length > shown.text.length) onText(text.slice(shown.text.length));
    } else {
      onText(text, shown.text.length);
    }
    Object.assign(shown, { text, thinking });
  };
  return {
    add(delta) {
      raw += delta;
      isSpecial ||= mayMeanMore(raw, delta, tools.length > 0);
      const { thinking, text: said } = isSpecial ? readThoughts(raw) : { thinking: "", text: raw };
      const text = isSpecial && tools.length > 0 ? withoutBegunCall(said, tools) : said;
      isSpecial &&= text !== raw;
      show(thinking, text);
    },
    end({ content }) {
      const { thinking, text } = readThoughts(content);
      show(thinking, text);
    },
  };
}
