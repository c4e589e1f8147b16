// Some models now and then end a turn without a word and without a tool call, or with a call that can't be carried out.
// Such a reply is asked for again, with a short reminder that only this request carries, before the turn counts as failed.
import { WRITTEN_CALL } from "@velmora/shared/utils/answers/written-calls.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type {
  AgentLoop,
  AssistantMessage,
  AssistantMessageEvent,
  AssistantMessageEventStream,
  Model,
  SimpleStreamOptions,
  StreamFn,
  TranscriptContext,
} from "../../agent-loop/agent-loop.ts";
import { failedMessage } from "./failed-message.ts";

/** Part of the error text by which the failure is recognised further up. */
export const PI_EMPTY_RESPONSE_ERROR_CODE = "EMPTY_MODEL_RESPONSE";

const CONTINUATION_PROMPTS = [
  "Your previous reply was empty (no text and no tool call). Continue the current task from where you left off, based on the conversation and tool results above. If the task is already complete, reply to the user with the final answer.",
  "Your reply was empty again. Do not end the turn silently: either call the next tool needed for the current task, or write the reply to the user now.",
];

/** The reply to a call that was written as a text and doesn't fit any tool. The model is told so once. */
const sayWhatWasWrong = (fault: string) =>
  `Your previous reply ended with a tool call that was written as text and was not carried out: ${fault}. Call the tool again, with its exact name and all required arguments, or answer the user.`;

/** Tools that only show the person the progress. Some models call them together with their last words. */
const TASK_TOOLS: readonly string[] = ["TaskCreate", "TaskUpdate"];

/** What the gateway answers when the provider behind it sent nothing. */
const GATEWAY_EMPTY_OUTPUT = /^Upstream returned no valid output(?:\n\[pi-error-meta type=empty_output\])?$/;

export interface EmptyResponseRetryOptions {
  createEventStream: AgentLoop["createAssistantMessageEventStream"];
  maxRetries?: number;
  onRetry?: (retry: { attempt: number; maxRetries: number; responseId: string | undefined }) => void;
}

export function wrapStreamWithEmptyResponseRetry(
  stream: StreamFn,
  { createEventStream, maxRetries = 2, onRetry }: EmptyResponseRetryOptions,
): StreamFn {
  return (model, context, options) => {
    const output = createEventStream();
    const run = async () => {
      let started = false;
      let told: string | undefined;
      for (let attempt = 0; ; attempt++) {
        const reminder = told ?? CONTINUATION_PROMPTS[Math.min(attempt, CONTINUATION_PROMPTS.length) - 1];
        const inner = await (reminder === undefined
          ? stream(model, context, options)
          : stream(model, withReminder(context, reminder), retryStreamOptions(model, options)));
        const { held, end, message, began } = await forwardAttempt(inner, output, started);
        started ||= began;
        const fault = faultOfCall(message);
        if (fault && !told && !options?.signal?.aborted) {
          told = sayWhatWasWrong(fault);
          continue;
        }
        if (!isEmptyAssistantResponse(message)) {
          for (const event of held) output.push(event);
          if (end) output.push(end);
          return output.end(message);
        }

        if (hasAnsweredAlready(context)) {
          return finish(output, { ...message, stopReason: "stop", errorMessage: undefined });
        }

        const attempts = attempt + 1;
        const reply = message.responseId ?? "unknown";
        console.warn(`[Pi 空响应] 模型返回空内容 (attempt ${attempts}/${maxRetries + 1}, responseId=${reply})`);
        if (attempt >= maxRetries || options?.signal?.aborted) {
          return finish(output, options?.signal?.aborted ? message : toExhaustedError(message, attempts));
        }
        onRetry?.({ attempt: attempts, maxRetries, responseId: message.responseId });
      }
    };
    run().catch((error) => finish(output, failedMessage(model, "error", errorMessage(error))));
    return output;
  };
}

export function isEmptyAssistantResponse(message: AssistantMessage): boolean {
  const couldBeEmpty =
    message.stopReason === "stop" ||
    (message.stopReason === "error" && GATEWAY_EMPTY_OUTPUT.test(message.errorMessage ?? ""));
  if (!couldBeEmpty) return false;
  return !message.content.some((block) => {
    // Thoughts alone tell the person nothing.
    return block.type === "text" ? block.text.trim() !== "" : block.type === "toolCall";
  });
}

const faultOfCall = ({ errorMessage = "" }: AssistantMessage): string | undefined =>
  errorMessage.startsWith(WRITTEN_CALL) ? errorMessage.slice(WRITTEN_CALL.length) : undefined;

/**
 * Whether the last reply was already the answer: it has text, and calls no tool whose result the model would have to
 * report on.
 */
function hasAnsweredAlready({ messages }: TranscriptContext): boolean {
  const last = messages.findLast(({ role }) => role !== "toolResult" && role !== "system");
  if (last?.role !== "assistant") return false;
  const calls = last.content.filter((block) => block.type === "toolCall");
  const hasText = last.content.some((block) => block.type === "text" && block.text.trim() !== "");
  return hasText && calls.length > 0 && calls.every(({ name }) => TASK_TOOLS.includes(name));
}

export function carriesVisibleContent(event: AssistantMessageEvent): boolean {
  switch (event.type) {
    case "text_delta":
    case "thinking_delta":
      return event.delta.trim() !== "";
    case "text_end":
    case "thinking_end":
      return event.content.trim() !== "";
    default:
      return event.type.startsWith("toolcall_");
  }
}

interface Attempt {
  /** False if the request failed before the reply had begun. */
  began: boolean;
  /** The events that came before the reply has shown something. All later ones have been forwarded. */
  held: AssistantMessageEvent[];
  end: AssistantMessageEvent | undefined;
  message: AssistantMessage;
}

/** Reads one attempt to its end. Its events are held back until the reply shows something. */
async function forwardAttempt(
  inner: AssistantMessageEventStream,
  output: AssistantMessageEventStream,
  started: boolean,
): Promise<Attempt> {
  const held: AssistantMessageEvent[] = [];
  let began = false;
  let committed = false;
  let end: AssistantMessageEvent | undefined;
  for await (const event of inner) {
    if (event.type === "done" || event.type === "error") {
      end = event;
      break;
    }
    if (event.type === "start") {
      began = true;
      if (!started) output.push(event);
    } else if (committed) {
      output.push(event);
    } else {
      held.push(event);
      committed = carriesVisibleContent(event);
      if (committed) for (const early of held.splice(0)) output.push(early);
    }
  }
  return { began, held, end, message: await inner.result() };
}

/** `context` must be the original one, so that only one reminder is added. */
export function withReminder(context: TranscriptContext, text: string): TranscriptContext {
  const reminder = { role: "user" as const, content: [{ type: "text" as const, text }], timestamp: Date.now() };
  return { ...context, messages: [...context.messages, reminder] } as TranscriptContext;
}

/** The Anthropic protocol refuses two user messages in a row, and tool results are user messages there. */
export function retryStreamOptions(
  model: Pick<Model<string>, "api">,
  options?: SimpleStreamOptions,
): SimpleStreamOptions | undefined {
  if (model.api !== "anthropic-messages") return options;
  return {
    ...options,
    onPayload: async (payload, target) =>
      mergeConsecutiveAnthropicUserMessages((await options?.onPayload?.(payload, target)) ?? payload),
  };
}

interface AnthropicMessage {
  role: string;
  content: unknown;
}

export function mergeConsecutiveAnthropicUserMessages(payload: unknown): unknown {
  const { messages } = (payload ?? {}) as { messages?: unknown };
  if (!Array.isArray(messages)) return payload;
  const merged: AnthropicMessage[] = [];
  for (const message of messages as AnthropicMessage[]) {
    const last = merged.at(-1);
    if (last?.role === "user" && message.role === "user") {
      merged[merged.length - 1] = { ...last, content: [...toBlocks(last.content), ...toBlocks(message.content)] };
    } else {
      merged.push(message);
    }
  }
  return { ...(payload as object), messages: merged };
}

function toBlocks(content: unknown): unknown[] {
  if (Array.isArray(content)) return content;
  return content ? [{ type: "text", text: String(content) }] : [];
}

export function toExhaustedError(message: AssistantMessage, attempts: number): AssistantMessage {
  const errorMessage = `${PI_EMPTY_RESPONSE_ERROR_CODE}: 模型连续 ${attempts} 次返回空内容（无正文和工具调用），自动重试后仍未恢复。`;
  return { ...message, stopReason: "error", errorMessage };
}

function finish(output: AssistantMessageEventStream, message: AssistantMessage): void {
  if (message.stopReason === "error") output.push({ type: "error", reason: "error", error: message });
  else output.push({ type: "done", reason: "stop", message });
  output.end(message);
}
