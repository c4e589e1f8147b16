// Ties a durable record to one session of the agent loop: checkpoints copy what the session has gained, every tool call
// goes through the record, and the calls that an interrupted run left open are answered before it goes on.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { haltedTool, isHalted } from "@velmora/shared/utils/tool-results.ts";
import type {
  AgentLoop,
  AgentSession,
  AssistantMessage,
  LoopTool,
  SessionEntry,
  SessionManager,
} from "../../agent-loop/agent-loop.ts";
import { convertPiMessage, convertResultMessage, isAssistantPiMessage } from "../messages/loop-messages.ts";
import type { RunRecord } from "./run-record.ts";

type MessageEntry = Extract<SessionEntry, { type: "message" }>;
type AssistantEntry = MessageEntry & { message: AssistantMessage };

/**
 * Tools that only read, wait, ask the person or deliver a result, and those that find what the same call has begun
 * before: a call that was cut off can simply run again.
 */
const REPLAY_SAFE_TOOLS = new Set([
  "read",
  "grep",
  "find",
  "ls",
  "tool_search",
  "AskUserQuestion",
  "ExitPlanMode",
  "mcp__collaboration__delegate_agent",
  "mcp__collaboration__delegate_agents",
  "mcp__collaboration__wait_for_delegations",
  "submit_workflow_result",
]);

export interface SessionCheckpoint {
  /** True when a user message has become part of the conversation. */
  promptPlaced?: boolean;
  /** The uuid of that message, if it has one. */
  promptUuid?: string;
  /** A message that was shown to the person. It is shown again if the run is resumed in another process. */
  message?: SDKMessage;
}

export class SessionRecorder {
  readonly #record: RunRecord;
  readonly #manager: SessionManager;
  /** Steps that were shown since the last checkpoint. */
  #nestedSteps: SDKMessage[] = [];
  /** How many lines of the session the record holds. Undefined before the first checkpoint. */
  #stored: number | undefined;
  #leafId: string | null | undefined;

  constructor(record: RunRecord, manager: SessionManager) {
    this.#record = record;
    this.#manager = manager;
  }

  /**
   * Notes a step of a call that another tool has made. The session has no entry for it, so the next checkpoint saves
   * it.
   */
  noteNestedStep(message: SDKMessage): void {
    this.#nestedSteps.push(message);
  }

  /** Saves what has changed since the last checkpoint, if anything. */
  checkpoint({ promptPlaced, promptUuid, message }: SessionCheckpoint = {}): void {
    const sessionFile = this.#manager.getSessionFile();
    const header = this.#manager.getHeader();
    if (!sessionFile || !header) throw new Error("Pi session storage is unavailable");
    const sessionId = this.#manager.getSessionId();
    const leafId = this.#manager.getLeafId();
    const count = this.#manager.getEntryCount() + 1;

    const shown = message ? [...this.#nestedSteps, message] : this.#nestedSteps;
    const isNew = count !== this.#stored || leafId !== this.#leafId || shown.length > 0;
    if (!isNew && promptPlaced === undefined) return;

    let entries: SessionEntry[] | undefined;
    const lineAt = (n: number) => {
      entries ??= this.#manager.getEntries();
      const value = n === 0 ? header : entries[n - 1];
      return value && JSON.stringify(value);
    };
    const from = this.#stored ?? this.#record.storedLines(sessionId, lineAt);
    const lines = Array.from({ length: count - from }, (_, index) => lineAt(from + index)!);
    const entryId = this.#lastEntry(isMessageEntry)?.id;
    this.#record.checkpoint({
      sessionId,
      sessionFile,
      lines,
      from,
      leafId: leafId ?? undefined,
      promptPlaced,
      prompt: entryId && promptUuid ? { entryId, uuid: promptUuid } : undefined,
      receipts: entryId ? shown.map((receipt) => ({ entryId, message: receipt })) : [],
    });
    this.#nestedSteps = [];
    this.#stored = count;
    this.#leafId = leafId;
  }

  /** Wraps the tool, so that each of its calls runs only once, even if the process ends in between. */
  wrap(tool: LoopTool): LoopTool {
    return {
      ...tool,
      execute: async (toolCallId, params, signal, onUpdate, context) => {
        this.checkpoint();
        const asked = this.#lastEntry(isAssistantEntry);
        if (!asked) throw new Error("Missing committed assistant tool intent");
        const result = await this.#record.tool(
          `${asked.id}:${toolCallId}`,
          tool.name,
          params,
          REPLAY_SAFE_TOOLS.has(tool.name),
          async (stop) => {
            const either = signal ? AbortSignal.any([signal, stop]) : stop;
            try {
              return await tool.execute(toolCallId, params, either, onUpdate, context);
            } catch (error) {
              // An interrupting message ends the call. Its own error would look like a failure of the tool.
              if (!signal?.aborted || isHalted(errorMessage(error))) throw error;
              throw new Error(haltedTool(tool.name, "cancelled"), { cause: error });
            }
          },
        );
        return result as Awaited<ReturnType<LoopTool["execute"]>>;
      },
    };
  }

  /**
   * Answers the tool calls that an interrupted run left open. Returns true if the run had already given its final
   * answer.
   *
   * Replies that were cut off or have failed are skipped, because the arguments of their calls may be incomplete. That
   * may also be the case if a reply has reached the output limit, so its calls are answered without being run.
   */
  async restoreTools(
    loop: AgentLoop,
    session: AgentSession,
    signal: AbortSignal,
    emit: (message: SDKMessage) => void,
  ): Promise<boolean> {
    const messages = this.#manager.getBranch().filter(isMessageEntry);
    const askedAt = messages.findLastIndex((entry) => isAssistantEntry(entry) && isWhole(entry.message));
    const asked = messages[askedAt] as AssistantEntry | undefined;
    const later = messages.slice(askedAt + 1).map((entry) => entry.message);
    if (!asked || later.some((message) => message.role === "user")) return false;

    const reply = asked.message;
    const calls = reply.content.filter((block) => block.type === "toolCall");
    if (calls.length === 0 && reply.stopReason === "stop") {
      emit(convertResultMessage([reply], session.sessionId, { terminalReason: "restored_completion" }));
      return true;
    }

    const answered = new Set(later.map((message) => (message.role === "toolResult" ? message.toolCallId : undefined)));
    for (const call of calls.filter(({ id }) => !answered.has(id))) {
      const outcome =
        reply.stopReason === "toolUse"
          ? await this.#runOpenCall(loop, session, reply, call, signal)
          : { result: cutOffResult(call.name), isError: true };
      signal.throwIfAborted();
      if (outcome.isError) await this.#record.cancelBlockedTool(`${asked.id}:${call.id}`);
      const { content, details } = outcome.result;
      const message = {
        role: "toolResult" as const,
        toolCallId: call.id,
        toolName: call.name,
        content,
        details,
        isError: outcome.isError,
        timestamp: Date.now(),
        ...("durationMs" in outcome && { durationMs: outcome.durationMs }),
      };
      this.#manager.appendMessage(message);
      session.refreshContext();
      const shown = convertPiMessage(message, session.sessionId) ?? undefined;
      this.checkpoint({ message: shown });
      if (shown) emit(shown);
    }
    return false;
  }

  #runOpenCall(
    loop: AgentLoop,
    session: AgentSession,
    reply: AssistantMessage,
    call: Parameters<AgentLoop["runToolCall"]>[0],
    signal: AbortSignal,
  ) {
    const { state, beforeToolCall, afterToolCall } = session.agent;
    const context = { messages: state.messages, tools: state.tools };
    const options = { tools: state.tools, assistantMessage: reply, context, beforeToolCall, afterToolCall, signal };
    return loop.runToolCall(call, options);
  }

  /** The last entry of this kind on the current branch. */
  #lastEntry<Entry extends SessionEntry>(isWanted: (entry: SessionEntry) => entry is Entry): Entry | undefined {
    let entry = this.#manager.getLeafEntry();
    while (entry && !isWanted(entry)) entry = entry.parentId ? this.#manager.getEntry(entry.parentId) : undefined;
    return entry as Entry | undefined;
  }
}

function isMessageEntry(entry: SessionEntry): entry is MessageEntry {
  return entry.type === "message";
}

function isAssistantEntry(entry: SessionEntry): entry is AssistantEntry {
  return isMessageEntry(entry) && isAssistantPiMessage(entry.message);
}

function isWhole(reply: AssistantMessage): boolean {
  return reply.stopReason !== "error" && reply.stopReason !== "aborted";
}

function cutOffResult(toolName: string) {
  const text = `Tool call "${toolName}" was not executed: the reply reached its length limit, so the arguments may be incomplete. Call it again with complete arguments.`;
  return { content: [{ type: "text" as const, text }], details: undefined };
}
