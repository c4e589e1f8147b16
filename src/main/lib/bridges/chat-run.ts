// One run of the agent for a chat: what happens in it, and how it has ended.
import { randomUUID } from "node:crypto";
import type { ContentBlock, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSendMessageInput } from "@velmora/shared/types/agent-session.ts";
import type { AgentStreamPayload } from "@velmora/shared/types/agent-stream.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { CUT_SHORT, endsCutShort } from "@velmora/shared/utils/cut-short.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { asksToGoOn } from "@velmora/shared/utils/go-on.ts";
import { describeMemoryChanges } from "@velmora/shared/utils/memory-changes.ts";
import type { HeadlessRunCallbacks, RunExtensions, RunOutcome } from "../run/contracts.ts";
import type { BridgeNeeds } from "./bridge-needs.ts";

export interface ChatRunOptions extends RunExtensions {
  source?: string;
  /** What the person has written, without anything around it. */
  said: string;
  /** Gets only the events of this run, even if another run of the session is still ending. */
  follow(payload: AgentStreamPayload): void;
}

/**
 * Never fails: if a run is refused, the reason is in its outcome. No approvals are requested, since nobody in a chat
 * can answer them. A run that a restart has cut off goes on first, since a chat has no other way to ask for that.
 */
export async function runForChat(
  needs: BridgeNeeds,
  input: AgentSendMessageInput,
  options: ChatRunOptions,
): Promise<RunOutcome> {
  const { agent } = needs.agents;
  const { sessionId } = input;
  const { piCustomTools } = options;
  if (agent.isAgentSessionInterrupted(sessionId)) {
    const resumed = await followRun(needs, sessionId, options, undefined, (callbacks) =>
      agent.resumeAgentHeadless(sessionId, callbacks, { piCustomTools }),
    );
    // Its model or folder may be gone. The message would be refused too, but without saying why.
    if (resumed.status === "failed" && agent.isAgentSessionInterrupted(sessionId))
      return { ...resumed, error: `上次没有做完的任务不能继续：${resumed.error}\n发送 /stop 放弃它。` };
    if (resumed.status === "stopped" || resumed.status === "paused" || asksToGoOn(options.said)) return resumed;
  }
  const userMessageUuid = randomUUID();
  const message = { ...input, userMessageUuid, permissionModeOverride: "bypassPermissions" } as const;
  return followRun(needs, sessionId, options, userMessageUuid, (callbacks) =>
    agent.runAgentHeadless(message, callbacks, { piCustomTools }),
  );
}

/** `run` serves the message with this id. A run that goes on serves none: no other can begin before it. */
async function followRun(
  { agents: { events, sessions }, lastWords }: BridgeNeeds,
  sessionId: string,
  { source, follow }: ChatRunOptions,
  userMessageUuid: string | undefined,
  run: (callbacks: HeadlessRunCallbacks) => Promise<void>,
): Promise<RunOutcome> {
  if (lastWords.isClosing) return { status: "paused" };
  // The session is used again, so it leaves the archive.
  if (sessions.getAgentSessionMeta(sessionId)?.archived) {
    sessions.updateAgentSessionMeta(sessionId, { archived: false });
  }
  let isUnderWay = false;
  let outcome: RunOutcome = { status: "failed", error: "Agent 运行意外结束" };
  const stopFollowing = events.on((id, payload) => {
    if (id !== sessionId) return;
    if (payload.kind === "velmora_event" && payload.event.type === "external_run_started") {
      isUnderWay = !userMessageUuid || payload.event.userMessageUuid === userMessageUuid;
    }
    if (isUnderWay) follow(payload);
  });
  try {
    await run({
      source,
      // The outcome contains the error, too.
      onError() {},
      onComplete(_messages, ended) {
        outcome = ended;
        isUnderWay = false;
      },
    });
    return outcome;
  } catch (error) {
    return { status: "failed", error: errorMessage(error) };
  } finally {
    stopFollowing();
  }
}

/** Where a question is answered, since a chat can't do it. */
export const WHERE_TO_ANSWER = "请在电脑或手机页面上处理，或发送 /stop 终止。";

/**
 * The text for the chat if the run waits for an answer, which can't be given there. Undefined for all other events.
 */
export function describeWaiting(payload: AgentStreamPayload): string | undefined {
  if (payload.kind !== "velmora_event") return undefined;
  const { event } = payload;
  switch (event.type) {
    case "ask_user_request": {
      const questions = event.request.questions.map(({ question }) => question);
      return [`❓ Agent 在等你回答：${questions.join("\n")}`, WHERE_TO_ANSWER].join("\n");
    }
    case "permission_request": {
      const { sdkTitle, description } = event.request;
      // The other lines of the title are details for whoever answers, and don't belong in a group.
      return `❓ Agent 在等你允许：${sdkTitle?.split("\n")[0] || description}\n${WHERE_TO_ANSWER}`;
    }
    case "exit_plan_mode_request":
      return `❓ Agent 的计划在等你批准。${WHERE_TO_ANSWER}`;
    default:
      return undefined;
  }
}

/** True for messages from within a tool call. They are meant for the tool, not for the chat. */
export function isFromNestedAgent(payload: AgentStreamPayload): boolean {
  if (payload.kind !== "sdk_message") return false;
  return "parent_tool_use_id" in payload.message && Boolean(payload.message.parent_tool_use_id);
}

/** What the chat reads below the answer: that it isn't whole, and what has changed in the personal memory. */
export function describeBelow(messages: readonly SDKMessage[]): string[] {
  return [
    ...(endsCutShort(messages) ? [`⚠️ ${CUT_SHORT}。发送“继续”可以接着写。`] : []),
    ...describeMemoryChanges(messages),
  ];
}

/** The content of a finished message of the agent. Empty for all other events. */
export function finalAssistantBlocks(payload: AgentStreamPayload): ContentBlock[] {
  if (payload.kind !== "sdk_message" || isFromNestedAgent(payload)) return [];
  const { message } = payload;
  return message.type === "assistant" && !message._partial && !message.error ? message.message.content : [];
}

/** Adds what a finished message says to the answer so far, as a paragraph of its own: tools were used in between. */
export function addToAnswer(answer: string, payload: AgentStreamPayload): string {
  const text = contentTexts(finalAssistantBlocks(payload)).join("");
  return answer && text ? `${answer}\n\n${text}` : answer + text;
}
