// Simulates runs on the fake core, with the same events as the real one: the start, an answer in pieces, tools,
// questions, and the end. If a message contains "权限", "提问" or "计划", the run asks for a permission, asks a question or
// presents a plan.
import type {
  AssistantDelta,
  ContentBlock,
  SDKAssistantMessage,
  SDKMessage,
  SDKUserMessage,
} from "@velmora/shared/types/agent-message.ts";
import type { AgentSendMessageInput } from "@velmora/shared/types/agent-session.ts";
import type { AgentStreamPayload } from "@velmora/shared/types/agent-stream.ts";
import type { FakeCore } from "./fake-core.ts";

export interface FakeRunOptions {
  /** The time between two pieces of the answer in milliseconds. */
  pace?: number;
  /** The number of characters in each piece. */
  piece?: number;
  /** The agent's answer: a text, or the recorded messages of a run with tools. */
  answer?: string | SDKMessage[];
}

const ANSWER = `好的，我先看一下项目里的资料，再动手。

1. 流程分五段，每段都写明了时间和负责人。
2. 场地和嘉宾两件事可以同时进行。

整理好的清单放在项目文件夹里，名字是“发布会流程.md”。`;

/**
 * Makes the fake core respond to messages with a simulated run. The request that sends a message resolves when the run
 * has ended. Changes to `options` apply to the next run.
 */
export function serveFakeRuns(core: FakeCore, options: FakeRunOptions = {}): void {
  const waiting = new Map<string, () => void>();
  const settle = (requestId: string) => {
    waiting.get(requestId)?.();
    waiting.delete(requestId);
  };
  core.answer({
    sendAgentMessage: (input) =>
      playFakeRun(core, input, options, (id) => new Promise((go) => waiting.set(id, () => go()))),
    respondPermission: async ({ requestId }) => settle(requestId),
    respondAskUser: async ({ requestId }) => settle(requestId),
    respondExitPlanMode: async ({ requestId }) => settle(requestId),
    stopAgent: async (sessionId) => {
      core.data.runs = core.data.runs.filter((run) => run.sessionId !== sessionId);
    },
  });
}

export async function playFakeRun(
  core: FakeCore,
  input: AgentSendMessageInput,
  { pace = 40, piece = 6, answer = ANSWER }: FakeRunOptions = {},
  waitForPerson: (requestId: string) => Promise<void> = async () => {},
): Promise<void> {
  const { sessionId } = input;
  const { data } = core;
  const [startedAt, runGeneration] = [input.startedAt ?? Date.now(), data.runs.length + Math.floor(Date.now() / 1000)];
  const run = { sessionId, startedAt, runGeneration };
  const isGoing = () => data.runs.includes(run);
  const send = (payload: AgentStreamPayload) => core.emit("onAgentStreamEvent", { sessionId, payload });
  const store = (message: SDKMessage) => {
    const stored = { ...message, _createdAt: Date.now() };
    data.transcripts.set(sessionId, [...(data.transcripts.get(sessionId) ?? []), stored]);
    return { ...stored, _velmoraLiveRunStartedAt: startedAt, _velmoraLiveRunGeneration: runGeneration };
  };
  const pause = () => new Promise((resolve) => setTimeout(resolve, pace));

  data.runs.push(run);
  const session = data.sessions.find((candidate) => candidate.id === sessionId);
  if (session) session.updatedAt = startedAt;
  const text = input.rawUserMessage ?? input.userMessage;
  send({ kind: "velmora_event", event: { type: "run_started", startedAt, runGeneration } });
  send({ kind: "sdk_message", message: store(userMessage(text, input.userMessageUuid)) });
  await askPerson(core, sessionId, text, send, waitForPerson);

  const reply =
    typeof answer === "string" ? [assistantMessage("answer", [{ type: "text", text: answer }], input.modelId)] : answer;
  for (const message of withOwnIds(reply)) {
    const delta = { uuid: message.uuid!, session_id: sessionId, runStartedAt: startedAt, runGeneration };
    for (const next of message.type === "assistant" ? cutIntoPieces(message, piece) : []) {
      if (!isGoing()) break;
      send({ kind: "sdk_delta", delta: { ...delta, deltas: [next] } });
      await pause();
    }
    if (!isGoing()) break;
    send({ kind: "sdk_message", message: store(message) });
    await pause();
  }
  const stoppedByUser = !isGoing();
  data.runs = data.runs.filter((other) => other !== run);
  core.emit("onAgentStreamComplete", {
    sessionId,
    startedAt,
    runGeneration,
    stoppedByUser,
    resultSubtype: "success",
    session: session && { ...session, updatedAt: Date.now() },
  });
}

/** Parses a stored transcript, which contains one message per line. */
export function readTranscript(lines: string): SDKMessage[] {
  return lines
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
}

/** Replaces the ids of the messages, so that the same run can be played several times. */
export function withOwnIds(messages: SDKMessage[]): SDKMessage[] {
  const mark = crypto.randomUUID().slice(0, 8);
  const recorded = JSON.stringify(messages).replace(/"(uuid|id|tool_use_id|parent_tool_use_id)":"/g, `$&${mark}-`);
  return JSON.parse(recorded);
}

/** Splits a message into pieces as they arrive while the model is writing. */
function cutIntoPieces({ message: { content } }: SDKAssistantMessage, length: number): AssistantDelta[] {
  const pieces = new RegExp(`[\\s\\S]{1,${length}}`, "g");
  return content.flatMap((block, contentIndex): AssistantDelta[] => {
    const cut = (text: string) => text.match(pieces) ?? [];
    if (block.type === "text") return cut(block.text).map((delta) => ({ type: "text_delta", contentIndex, delta }));
    if (block.type === "thinking") {
      return cut(block.thinking).map((delta) => ({ type: "thinking_delta", contentIndex, delta }));
    }
    if (block.type !== "tool_use") return [];
    const { id, name, input } = block;
    return [{ type: "toolcall_end", contentIndex, toolCall: { id, name, arguments: input } }];
  });
}

async function askPerson(
  core: FakeCore,
  sessionId: string,
  text: string,
  send: (payload: AgentStreamPayload) => void,
  waitForPerson: (requestId: string) => Promise<void>,
): Promise<void> {
  const requestId = crypto.randomUUID();
  const { pending } = core.data;
  const remove = <Request extends { requestId: string }>(requests: Request[]) =>
    requests.filter((request) => request.requestId !== requestId);
  if (text.includes("权限")) {
    const toolInput = { command: "npm install" };
    const request = {
      requestId,
      sessionId,
      toolName: "Bash",
      toolInput,
      description: "安装依赖",
      dangerLevel: "normal" as const,
    };
    pending.permissions.push(request);
    send({ kind: "velmora_event", event: { type: "permission_request", request } });
    await waitForPerson(requestId);
    pending.permissions = remove(pending.permissions);
    send({ kind: "velmora_event", event: { type: "permission_resolved", requestId, behavior: "allow" } });
  } else if (text.includes("提问")) {
    const options = [{ label: "室内" }, { label: "露天", description: "需要备用方案" }];
    const request = { requestId, sessionId, questions: [{ question: "发布会在哪里办？", header: "场地", options }] };
    pending.askUsers.push(request);
    send({ kind: "velmora_event", event: { type: "ask_user_request", request } });
    await waitForPerson(requestId);
    pending.askUsers = remove(pending.askUsers);
    send({ kind: "velmora_event", event: { type: "ask_user_resolved", requestId } });
  } else if (text.includes("计划")) {
    const request = { requestId, sessionId, toolInput: { plan: "1. 定流程\n2. 分工" }, allowedPrompts: [] };
    pending.exitPlans.push(request);
    send({ kind: "velmora_event", event: { type: "exit_plan_mode_request", request } });
    await waitForPerson(requestId);
    pending.exitPlans = remove(pending.exitPlans);
    send({ kind: "velmora_event", event: { type: "exit_plan_mode_resolved", requestId } });
  }
}

function userMessage(text: string, uuid: string = crypto.randomUUID()): SDKUserMessage {
  return { type: "user", uuid, parent_tool_use_id: null, message: { content: [{ type: "text", text }] } };
}

function assistantMessage(uuid: string, content: ContentBlock[], model = "gpt-6.2-sol"): SDKAssistantMessage {
  return { type: "assistant", uuid, parent_tool_use_id: null, message: { content, model }, _channelModelId: model };
}
