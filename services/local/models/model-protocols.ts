// Writes a model's answer in the program's three protocols: Anthropic messages, chat completions and responses, each as
// a stream of events or as a whole. The content is a `ModelStep`, either from a test or from the demonstration.

export type ModelProtocol = "anthropic" | "openai" | "openai-responses";

export interface ModelUsage {
  /** Without the cached tokens. */
  input?: number;
  output?: number;
  cacheRead?: number;
}

export interface ModelToolCall {
  /** Created if absent. */
  id?: string;
  name: string;
  args?: unknown;
}

export interface ModelFailure {
  /** Such as "overloaded_error". */
  type?: string;
  message?: string;
}

/** An answer of the model. Without any member, the answer is empty. */
export interface ModelStep {
  thinking?: string | readonly string[];
  /** A list is streamed piece by piece. */
  text?: string | readonly string[];
  tools?: readonly ModelToolCall[];
  /** "length" if the answer reached its length limit, or the provider's own word for another end. */
  stop?: string;
  /** Null leaves the usage out. The default is 100 tokens in and 10 out. */
  usage?: ModelUsage | null;

  /** Answers with this HTTP status and `body` instead. */
  status?: number;
  body?: unknown;
  headers?: Readonly<Record<string, string>>;
  /** Milliseconds before the answer begins. */
  delayMs?: number;
  /** Milliseconds after each streamed piece. */
  pieceMs?: number;

  /** The next three take effect after thoughts and text and before the tool calls. Here nothing more is sent: */
  hang?: boolean;
  /** the connection drops: */
  cut?: boolean;
  /** or the stream ends with an error event. */
  error?: ModelFailure;
}

/** The parts of a stream: texts, pauses after a piece, and the places for the errors of a step. */
export type StreamPart = string | typeof PAUSE | typeof FAULT;
export const PAUSE = Symbol("pause");
export const FAULT = Symbol("fault");

export function protocolOfPath(path: string): ModelProtocol {
  if (/\/messages\/?(?:\?|$)/.test(path)) return "anthropic";
  return /\/responses\/?(?:\?|$)/.test(path) ? "openai-responses" : "openai";
}

/** What providers add to thoughts and calls, to recognise them when they are sent back. */
export interface AnswerMarks {
  /** The signature of thoughts, in the Anthropic protocol. */
  signThoughts?(thinking: string): string;
  /** The encrypted content of a reasoning item. */
  sealThoughts?(itemId: string): string;
  /** The signature of a call in chat completions. */
  signCall?(callId: string): string;
  /** Thoughts are part of the content in chat completions, and calls have short ids. */
  isMistral?: boolean;
}

export interface AnswerContext {
  model: string;
  /** Different for each answer. */
  id: string;
  marks?: AnswerMarks;
}

/** The answer as a stream of server-sent events. */
export function streamedAnswer(
  protocol: ModelProtocol,
  step: ModelStep,
  context: AnswerContext,
): Generator<StreamPart> {
  const answer = readStep(step, context);
  return STREAMS[protocol](answer, context.model, answer.id);
}

/** The answer as one JSON record. */
export function wholeAnswer(protocol: ModelProtocol, step: ModelStep, context: AnswerContext): unknown {
  const answer = readStep(step, context);
  return WHOLES[protocol](answer, context.model, answer.id);
}

/** An error record, as the protocol's own servers send it with an HTTP status. */
export function errorBody(protocol: ModelProtocol, type: string, message: string): { type?: string; error: object } {
  return protocol === "anthropic"
    ? { type: "error", error: { type, message } }
    : { error: { message, type, param: null, code: type } };
}

/** An error in the middle of a stream. */
export function errorEvent(protocol: ModelProtocol, failure: ModelFailure): string {
  const { type = "server_error", message = "scripted failure in mid-stream" } = failure;
  if (protocol === "openai") return `data: ${JSON.stringify(errorBody(protocol, type, message))}\n\n`;
  if (protocol === "anthropic") return event("error", errorBody(protocol, type, message));
  return event("error", { type: "error", code: type, message, param: null });
}

interface Answer {
  /** Begins with "t" if the answer contains thoughts. */
  id: string;
  marks: AnswerMarks;
  thinking: readonly string[];
  text: readonly string[];
  tools: { id: string; name: string; json: string }[];
  stop: string | undefined;
  usage: Required<ModelUsage> | null;
}

function readStep(step: ModelStep, { id, marks = {} }: AnswerContext): Answer {
  const thinking = pieces(step.thinking);
  return {
    id: thinking.length > 0 ? `t${id}` : id,
    marks,
    thinking,
    text: pieces(step.text),
    tools: (step.tools ?? []).map((call, index) => ({
      id: call.id ?? (marks.isMistral ? `${id.slice(0, 8)}${index}` : `call_${id}_${index}`),
      name: call.name,
      json: JSON.stringify(call.args ?? {}),
    })),
    stop: step.stop,
    usage: usageOf(step),
  };
}

export function usageOf({ usage }: ModelStep): Required<ModelUsage> | null {
  return usage === null ? null : { input: 100, output: 10, cacheRead: 0, ...usage };
}

function pieces(value: string | readonly string[] | undefined): readonly string[] {
  if (value === undefined) return [];
  return typeof value === "string" ? [value] : value;
}

function event(name: string, data: unknown): string {
  return `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`;
}

// --- Anthropic messages ----------------------------------------------------------------------------------------------

const signatureOf = ({ thinking, marks }: Answer) => marks.signThoughts?.(thinking.join("")) ?? "dmVsbW9yYQ==";

function* streamMessage(answer: Answer, model: string, id: string): Generator<StreamPart> {
  const send = (type: string, data: object) => event(type, { type, ...data });
  const { usage } = answer;
  yield send("message_start", {
    message: {
      id: `msg_${id}`,
      type: "message",
      role: "assistant",
      model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      ...(usage && { usage: { ...messageUsage(usage), output_tokens: 1 } }),
    },
  });
  let index = 0;
  const open = (block: object) => send("content_block_start", { index, content_block: block });
  const delta = (data: object) => send("content_block_delta", { index, delta: data });
  const close = () => send("content_block_stop", { index: index++ });

  if (answer.thinking.length > 0) {
    yield open({ type: "thinking", thinking: "", signature: "" });
    for (const piece of answer.thinking) {
      yield delta({ type: "thinking_delta", thinking: piece });
      yield PAUSE;
    }
    yield delta({ type: "signature_delta", signature: signatureOf(answer) });
    yield close();
  }
  if (answer.text.length > 0) yield open({ type: "text", text: "" });
  for (const piece of answer.text) {
    yield delta({ type: "text_delta", text: piece });
    yield PAUSE;
  }
  yield FAULT;
  if (answer.text.length > 0) yield close();
  for (const call of answer.tools) {
    yield open({ type: "tool_use", id: call.id, name: call.name, input: {} });
    yield delta({ type: "input_json_delta", partial_json: call.json });
    yield close();
  }
  yield send("message_delta", {
    delta: { stop_reason: messageStop(answer), stop_sequence: null },
    ...(usage && { usage: { output_tokens: usage.output } }),
  });
  yield send("message_stop", {});
}

function wholeMessage(answer: Answer, model: string, id: string): unknown {
  const content: object[] = [];
  if (answer.thinking.length > 0) {
    content.push({ type: "thinking", thinking: answer.thinking.join(""), signature: signatureOf(answer) });
  }
  if (answer.text.length > 0) content.push({ type: "text", text: answer.text.join("") });
  for (const call of answer.tools) {
    content.push({ type: "tool_use", id: call.id, name: call.name, input: JSON.parse(call.json) });
  }
  return {
    id: `msg_${id}`,
    type: "message",
    role: "assistant",
    model,
    content,
    stop_reason: messageStop(answer),
    stop_sequence: null,
    ...(answer.usage && { usage: messageUsage(answer.usage) }),
  };
}

function messageStop({ stop, tools }: Answer): string {
  if (stop === "length") return "max_tokens";
  return stop ?? (tools.length > 0 ? "tool_use" : "end_turn");
}

/** In this protocol, the input doesn't include cached tokens. */
function messageUsage(usage: Required<ModelUsage>) {
  return {
    input_tokens: usage.input,
    output_tokens: usage.output,
    cache_read_input_tokens: usage.cacheRead,
    cache_creation_input_tokens: 0,
  };
}

// --- Chat completions ------------------------------------------------------------------------------------------------

function* streamCompletion(answer: Answer, model: string, id: string): Generator<StreamPart> {
  const send = (data: object) =>
    `data: ${JSON.stringify({ id: `chatcmpl-${id}`, object: "chat.completion.chunk", created: now(), model, ...data })}\n\n`;
  const chunk = (delta: object, finish: string | null = null) =>
    send({ choices: [{ index: 0, delta, finish_reason: finish }] });
  yield chunk({ role: "assistant" });
  for (const piece of answer.thinking) {
    yield chunk(answer.marks.isMistral ? { content: [thoughtInContent(piece)] } : { reasoning_content: piece });
    yield PAUSE;
  }
  for (const piece of answer.text) {
    yield chunk({ content: piece });
    yield PAUSE;
  }
  yield FAULT;
  for (const [index, call] of answer.tools.entries()) {
    const start = {
      index,
      id: call.id,
      type: "function",
      function: { name: call.name, arguments: "" },
      ...callSignature(answer, index),
    };
    yield chunk({ tool_calls: [start] });
    // In two parts, like real providers do, so that clients have to join them.
    yield chunk({ tool_calls: [{ index, function: { arguments: call.json.slice(0, 5) } }] });
    yield chunk({ tool_calls: [{ index, function: { arguments: call.json.slice(5) } }] });
  }
  yield chunk({}, completionStop(answer));
  if (answer.usage) yield send({ choices: [], usage: completionUsage(answer.usage) });
  yield "data: [DONE]\n\n";
}

const thoughtInContent = (text: string) => ({ type: "thinking", thinking: [{ type: "text", text }] });

/** Only the first of several calls has a signature. */
function callSignature({ tools, marks }: Answer, index: number): object | undefined {
  const signature = index === 0 ? marks.signCall?.(tools[0]!.id) : undefined;
  return signature === undefined ? undefined : { extra_content: { google: { thought_signature: signature } } };
}

function wholeCompletion(answer: Answer, model: string, id: string): unknown {
  const thoughts = answer.thinking.join("");
  const text = answer.text.join("");
  const isList = Boolean(answer.marks.isMistral && thoughts);
  const message = {
    role: "assistant",
    content: isList ? [thoughtInContent(thoughts), { type: "text", text }] : answer.text.length > 0 ? text : null,
    ...(thoughts && !isList && { reasoning_content: thoughts }),
    ...(answer.tools.length > 0 && {
      tool_calls: answer.tools.map((call, index) => ({
        id: call.id,
        type: "function",
        function: { name: call.name, arguments: call.json },
        ...callSignature(answer, index),
      })),
    }),
  };
  return {
    id: `chatcmpl-${id}`,
    object: "chat.completion",
    created: now(),
    model,
    choices: [{ index: 0, message, finish_reason: completionStop(answer) }],
    ...(answer.usage && { usage: completionUsage(answer.usage) }),
  };
}

function completionStop({ stop, tools }: Answer): string {
  return stop ?? (tools.length > 0 ? "tool_calls" : "stop");
}

/** In this protocol, the input includes cached tokens. */
function completionUsage({ input, output, cacheRead }: Required<ModelUsage>) {
  return {
    prompt_tokens: input + cacheRead,
    completion_tokens: output,
    total_tokens: input + cacheRead + output,
    prompt_tokens_details: { cached_tokens: cacheRead },
  };
}

// --- Responses -------------------------------------------------------------------------------------------------------

function* streamResponse(answer: Answer, model: string, id: string): Generator<StreamPart> {
  let sequence_number = 0;
  const send = (type: string, data: object) => event(type, { type, sequence_number: sequence_number++, ...data });
  const whole = wholeResponse(answer, model, id);
  yield send("response.created", { response: { ...whole, status: "in_progress", output: [], usage: null } });

  for (const [output_index, item] of whole.output.entries()) {
    const item_id = item.id;
    const added = (fields: object) =>
      send("response.output_item.added", { output_index, item: { ...item, status: "in_progress", ...fields } });
    if (item.type === "reasoning") {
      const at = { item_id, output_index, summary_index: 0 };
      yield added({ summary: [] });
      yield send("response.reasoning_summary_part.added", { ...at, part: { type: "summary_text", text: "" } });
      for (const piece of answer.thinking) {
        yield send("response.reasoning_summary_text.delta", { ...at, delta: piece });
        yield PAUSE;
      }
      yield send("response.reasoning_summary_text.done", { ...at, text: answer.thinking.join("") });
      yield send("response.reasoning_summary_part.done", { ...at, part: item.summary[0] });
    } else if (item.type === "message") {
      const at = { item_id, output_index, content_index: 0 };
      yield added({ content: [] });
      yield send("response.content_part.added", { ...at, part: { type: "output_text", text: "", annotations: [] } });
      for (const piece of answer.text) {
        yield send("response.output_text.delta", { ...at, delta: piece });
        yield PAUSE;
      }
      yield FAULT;
      yield send("response.output_text.done", { ...at, text: answer.text.join("") });
      yield send("response.content_part.done", { ...at, part: item.content[0] });
    } else {
      yield FAULT;
      yield added({ arguments: "" });
      yield send("response.function_call_arguments.delta", { item_id, output_index, delta: item.arguments });
      yield send("response.function_call_arguments.done", { item_id, output_index, arguments: item.arguments });
    }
    yield send("response.output_item.done", { output_index, item });
  }
  yield FAULT;
  yield send(answer.stop ? "response.incomplete" : "response.completed", { response: whole });
}

type ResponseItem =
  | { id: string; type: "reasoning"; summary: { type: "summary_text"; text: string }[]; encrypted_content?: string }
  | { id: string; type: "message"; role: "assistant"; status: "completed"; content: object[] }
  | { id: string; type: "function_call"; call_id: string; name: string; arguments: string; status: "completed" };

function wholeResponse(answer: Answer, model: string, id: string) {
  const output: ResponseItem[] = [];
  if (answer.thinking.length > 0) {
    output.push({
      id: `rs_${id}`,
      type: "reasoning",
      summary: [{ type: "summary_text", text: answer.thinking.join("") }],
      encrypted_content: answer.marks.sealThoughts?.(`rs_${id}`),
    });
  }
  if (answer.text.length > 0) {
    const part = { type: "output_text", text: answer.text.join(""), annotations: [] };
    output.push({ id: `msg_${id}`, type: "message", role: "assistant", status: "completed", content: [part] });
  }
  for (const [index, call] of answer.tools.entries()) {
    output.push({
      id: `fc_${id}_${index}`,
      type: "function_call",
      call_id: call.id,
      name: call.name,
      arguments: call.json,
      status: "completed",
    });
  }
  return {
    id: `resp_${id}`,
    object: "response",
    created_at: now(),
    model,
    status: answer.stop ? "incomplete" : "completed",
    error: null,
    incomplete_details: answer.stop ? { reason: "max_output_tokens" } : null,
    output,
    usage: answer.usage && responseUsage(answer.usage),
  };
}

/** In this protocol too, the input includes cached tokens. */
function responseUsage({ input, output, cacheRead }: Required<ModelUsage>) {
  return {
    input_tokens: input + cacheRead,
    input_tokens_details: { cached_tokens: cacheRead },
    output_tokens: output,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: input + cacheRead + output,
  };
}

function now(): number {
  return Math.floor(Date.now() / 1000);
}

const STREAMS = { anthropic: streamMessage, openai: streamCompletion, "openai-responses": streamResponse };
const WHOLES = { anthropic: wholeMessage, openai: wholeCompletion, "openai-responses": wholeResponse };
