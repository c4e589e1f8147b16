// Places the prompts of a run on its session, one after another: the first one, messages that interrupt, the
// continuation after a compaction, and whatever still waits when a turn has ended.
import { randomUUID } from "node:crypto";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { renewTime } from "@velmora/shared/utils/time-line.ts";
import type { AgentLoop, AgentSession, ResourceLoader, SessionEntry } from "../agent-loop/agent-loop.ts";
import { createAbortError } from "../run/agent-adapter.ts";
import { isContinuationPrompt, RESUME_PROMPT } from "../run/continuation-prompts.ts";
import {
  compactCurrentSessionAfterTurn,
  createCompactionContinuationLimitResult,
  planPiCompactionContinuation,
} from "./context/compaction.ts";
import { preparePromptWithVelmoraSkills } from "./context/skills.ts";
import type { LoopEvents } from "./loop-events.ts";
import type { InterruptPrompt } from "./message-inbox.ts";
import { convertResultMessage, isAssistantPiMessage } from "./messages/loop-messages.ts";
import type { QueryState } from "./query-state.ts";
import { isEntryOfReply, type QueuedInput, type RunRecord, type StoredRun } from "./record/run-record.ts";
import type { SessionRecorder } from "./record/session-recorder.ts";

export interface PromptChainOptions {
  state: QueryState;
  loop: AgentLoop;
  session: AgentSession;
  loader: ResourceLoader;
  record: RunRecord;
  recorder: SessionRecorder;
  events: LoopEvents;
  push: (message: SDKMessage) => void;
}

interface Prompt {
  content: string;
  /** The uuid of the user message that this prompt was made from. */
  id?: string;
  /** True if the text of skills must still be inserted when the prompt is placed. */
  needsSkills?: boolean;
  interrupt?: InterruptPrompt;
}

export class PromptChain {
  readonly #options: PromptChainOptions;
  #continuations = 0;
  /** Continues the task after a compaction, once no interrupting message is left. */
  #continuation: Prompt | undefined;
  /** The abort that is in progress. Messages that interrupt at the same time share it. */
  #cuttingOff: Promise<void> | undefined;

  constructor(options: PromptChainOptions) {
    this.#options = options;
  }

  /**
   * Gives the agent loop the messages that an earlier process had accepted, so that later ones follow them. If that
   * process died before it could tell the core, the core has taken the message back and the person may have sent it
   * again, so it is dropped.
   */
  restoreQueue(): void {
    const { state, session, record } = this.#options;
    const known = state.query.persistedMessageUuids;
    for (const input of record.queuedInputs()) {
      // Instructions that were given when resuming are not in the transcript, so they can't be missing there.
      const isMessage = input.interrupt !== undefined;
      if (isMessage && known && !known.includes(input.id)) record.cancelQueuedInput(input.id);
      else state.inbox.hand(session, input);
    }
  }

  /** Executes the stored run; `isResumed` when an earlier process began it. */
  async execute(run: StoredRun, isResumed: boolean, signal: AbortSignal): Promise<void> {
    const { state, session, recorder } = this.#options;
    const stop = () => void session.abort();
    signal.addEventListener("abort", stop, { once: true });
    const offStart = session.subscribe((event) => {
      if (event.type === "agent_start" && state.turn.cutOffAtStart) this.#cutOff();
    });
    try {
      state.query.onDurablePending?.(true);
      if (isResumed) this.replaySavedMessages();
      this.#forgetUnansweredContinuation();
      const instruction = state.query.resumeInstruction;
      if (instruction?.trim()) {
        const content = await this.#addSkills(instruction);
        this.accept({ id: randomUUID(), content, priority: "now" });
      }
      await this.#run(await this.#firstPrompt(run, signal));
      if (!state.ending) recorder.checkpoint();
    } finally {
      state.inbox.close();
      signal.removeEventListener("abort", stop);
      offStart();
    }
  }

  /**
   * Leaves out the program's own request to continue a task if it was stopped before the agent answered. It would stand
   * before the person's next message, as if both were to be done.
   */
  #forgetUnansweredContinuation(): void {
    const { session } = this.#options;
    const last = session.sessionManager.getBranch().findLast((entry) => isMessageEntry(entry) && !isCutOff(entry));
    if (last?.type !== "message" || last.message.role !== "user") return;
    if (!isContinuationPrompt(contentTexts(last.message.content).join("\n"))) return;
    session.sessionManager.appendContextEdit(last.id, null);
    session.refreshContext();
  }

  /** Shows the messages of an earlier process again. Returns the replies among them. */
  replaySavedMessages(): unknown[] {
    const { state, session, record, events, push } = this.#options;
    const persisted = new Set(state.query.persistedMessageUuids);
    const messageAt = (entryId: string) => {
      const entry = session.sessionManager.getEntry(entryId);
      return entry?.type === "message" ? entry.message : undefined;
    };
    for (const { entryId, uuid } of record.placedPrompts()) {
      const prompt = messageAt(entryId);
      if (prompt) events.bind(prompt, uuid);
    }
    for (const { message } of session.sessionManager.getBranch().filter(isMessageEntry)) {
      state.requests.follow(message, message.role === "user" ? events.uuidOf(message) : undefined);
    }
    const replies: unknown[] = [];
    for (const saved of record.savedMessages()) {
      const { entryId, message } = saved;
      const reply = isEntryOfReply(saved) ? messageAt(entryId) : undefined;
      if (reply && message.uuid) {
        events.bind(reply, message.uuid);
        replies.push(reply);
        // Replies from before the interruption count for the limits too.
        state.additions.guard.recordMessage(reply);
      }
      if (!message.uuid || !persisted.has(message.uuid)) push(message);
    }
    this.#reportBindings();
    return replies;
  }

  /** Adds a message to the current turn, or after it. */
  accept(input: QueuedInput): void {
    const { state, session, record } = this.#options;
    record.enqueue(input);
    state.inbox.hand(session, input);
  }

  /** Cuts off the reply that is being written. Resolves when this message is the next prompt. */
  async interrupt(input: QueuedInput): Promise<void> {
    const { state, session } = this.#options;
    const accepted = state.inbox.interrupt(input);
    // The agent loop can't be interrupted before it has begun the turn.
    if (session.isStreaming) this.#cutOff();
    else if (!state.turn.isDone) state.turn.cutOffAtStart = true;
    await accepted;
  }

  #cutOff(): void {
    const { state, session } = this.#options;
    state.turn.cutOffAtStart = false;
    state.turn.isCutOff = true;
    this.#cuttingOff ??= session.abort().finally(() => {
      this.#cuttingOff = undefined;
    });
  }

  async #firstPrompt(run: StoredRun, signal: AbortSignal): Promise<Prompt | undefined> {
    const { state, session, recorder, loop, push } = this.#options;
    const { guard, appendOutputFormat } = state.additions;
    if (!run.promptPlaced) {
      return { content: appendOutputFormat(run.prompt), id: run.userMessageUuid, needsSkills: true };
    }
    const wasFinished = await recorder.restoreTools(loop, session, signal, push);
    if (guard.shouldStopBeforeNextTurn()) {
      push(convertResultMessage(session.messages, session.sessionId, guard.getLimitResultOverride()));
      return undefined;
    }
    if (wasFinished) return this.#next();
    // The person may have taken long to answer a question that the interruption had left open.
    const { resumeContext } = state.query;
    const context = resumeContext && renewTime(resumeContext);
    return { content: appendOutputFormat(context ? `${RESUME_PROMPT}\n\n${context}` : RESUME_PROMPT) };
  }

  async #run(first: Prompt | undefined): Promise<void> {
    const { state, events } = this.#options;
    const mustStop = () => state.ending || state.additions.guard.shouldStopBeforeNextTurn();
    for (let prompt = first; prompt; prompt = this.#next()) {
      const text = await this.#prepare(prompt);
      if (mustStop()) {
        prompt.interrupt?.accepted.reject(createAbortError());
        return;
      }
      await this.#place(prompt, text);
      if (state.turn.wantsCompaction && !state.ending) await this.#compactAndGoOn();
      if (state.ending || state.turn.isCutOff) events.forgetOutcome();
      if (mustStop()) return;
    }
  }

  /**
   * The next prompt. If there is none, the inbox is closed in the same step, so that no message is accepted and then
   * forgotten.
   */
  #next(): Prompt | undefined {
    const { state, session } = this.#options;
    const interrupt = state.inbox.nextInterrupt();
    const waiting = state.inbox.takeBack(session);
    let next: Prompt | undefined;
    if (interrupt) {
      next = { content: interrupt.input.content, id: interrupt.input.id, interrupt };
    } else if (this.#continuation) {
      next = this.#continuation;
      this.#continuation = undefined;
    } else {
      const first = waiting.shift();
      next = first && { content: first.content, id: first.id };
    }
    for (const input of waiting) state.inbox.hand(session, input);
    if (!next) state.inbox.close();
    state.turn = {};
    return next;
  }

  async #prepare(prompt: Prompt): Promise<string> {
    try {
      const text = await this.#options.state.additions.prepareMedia(prompt.content);
      return prompt.needsSkills ? await this.#addSkills(text) : text;
    } catch (error) {
      prompt.interrupt?.accepted.reject(error);
      throw error;
    }
  }

  #addSkills(text: string): Promise<string> {
    const { loader, state } = this.#options;
    return preparePromptWithVelmoraSkills(loader, text, state.query.skillMentions);
  }

  async #place({ id, interrupt }: Prompt, text: string): Promise<void> {
    const { state, session, record } = this.#options;
    if (interrupt) {
      record.enqueue(interrupt.input);
      interrupt.accepted.resolve();
    }
    state.inbox.expectPrompt(id);
    try {
      await session.prompt(text, { source: "rpc", expandPromptTemplates: false });
    } finally {
      state.turn.isDone = true;
      if (state.ending !== "pause") this.#reportBindings();
    }
  }

  /** Compacts the conversation, as the agent has asked for, and then continues the task. */
  async #compactAndGoOn(): Promise<void> {
    const { state, session, events, push } = this.#options;
    try {
      await compactCurrentSessionAfterTurn(session, push);
    } catch (error) {
      if (state.ending) return;
      throw error;
    }
    const plan = planPiCompactionContinuation({
      continuationCount: this.#continuations,
      abortRequested: state.ending !== undefined,
      runtimeLimitReached: state.additions.guard.shouldStopBeforeNextTurn(),
    });
    if (plan.shouldContinue) {
      this.#continuations++;
      this.#continuation = { content: state.additions.appendOutputFormat(plan.prompt) };
      events.forgetOutcome();
    } else if (plan.reason === "continuation_limit") {
      events.setResult(createCompactionContinuationLimitResult(session.sessionId));
    }
  }

  /** Called after the turn: while a message is ending, it has no entry yet. */
  #reportBindings(): void {
    const { state, session, events } = this.#options;
    const bindings: Record<string, string> = {};
    for (const entry of session.sessionManager.getEntries().filter(isMessageEntry)) {
      const uuid = events.uuidOf(entry.message);
      if (uuid) bindings[uuid] = entry.id;
    }
    if (Object.keys(bindings).length > 0) state.query.onPiEntryBindings?.(bindings);
  }
}

/** The agent loop doesn't send such replies again. */
function isCutOff(entry: SessionEntry): boolean {
  if (entry.type !== "message" || !isAssistantPiMessage(entry.message)) return false;
  return entry.message.stopReason === "aborted" || entry.message.stopReason === "error";
}

function isMessageEntry(entry: SessionEntry): entry is Extract<SessionEntry, { type: "message" }> {
  return entry.type === "message";
}
