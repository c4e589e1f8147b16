// Messages that wait until their session is free. Each then becomes a run of its own, one at a time and in order. An
// entry stays until its message is in the transcript, so neither a failure nor a crash can lose it.
import type {
  AgentEnqueueMessageInput,
  MoveQueuedMessageInput,
  QueuedAgentMessage,
  QueuedMessageStatus,
} from "@velmora/shared/types/agent-session.ts";
import type { ModelChoice } from "@velmora/shared/utils/models/model-choice.ts";
import type { Page } from "../../../host/host.ts";
import type { SessionStart } from "../run/session-starts.ts";
import { withAgentDataScope } from "../storage/config-paths.ts";

export interface RunQueueNeeds {
  /** True if the session has a start or a run that can be resumed, or belongs to another account's folder. */
  isBusy(sessionId: string): boolean;
  getTargetPage(sessionId: string): Page | undefined;
  reserveStart(sessionId: string): SessionStart;
  reserveRunGeneration(sessionId: string): number;
  sendStarted(page: Page, status: QueuedMessageStatus): void;
  tellWaiting(sessionId: string, waiting: QueuedAgentMessage[]): void;
  startRun(input: AgentEnqueueMessageInput, page: Page, start: SessionStart): Promise<void>;
  /** Whether the message is in the session's transcript. */
  isSaved(sessionId: string, messageId: string): boolean;
  /** The queued message that the session's interrupted run belongs to. */
  admittedMessageId(sessionId: string): string | undefined;
  /** All sessions that have a queue. */
  list(): string[];
  load(sessionId: string): WaitingMessage[];
  save(sessionId: string, entries: readonly WaitingMessage[]): void;
  remove(sessionId: string): void;
}

/** A held message waits until the person sends again, whatever else runs meanwhile. */
interface WaitingMessage extends QueuedAgentMessage {
  /** When the person has stopped the session. */
  stoppedAt?: number;
}

interface SessionQueue {
  /** In the order in which they will run. */
  entries: readonly WaitingMessage[];
  dispatchingId?: string;
}

const idOf = (entry: QueuedAgentMessage) => entry.input.queueMessageId;

/** After so long, a new message no longer means that those before the stop still hold. */
const STALE_MS = 24 * 60 * 60_000;

const isStale = ({ stoppedAt }: WaitingMessage) => stoppedAt !== undefined && stoppedAt < Date.now() - STALE_MS;

const letGo = (entries: readonly WaitingMessage[]) =>
  entries.map((entry) => (isStale(entry) ? entry : { ...entry, isHeld: false, stoppedAt: undefined }));

export class RunQueue {
  readonly #needs: RunQueueNeeds;
  readonly #queues = new Map<string, SessionQueue>();

  constructor(needs: RunQueueNeeds) {
    this.#needs = needs;
  }

  // For requests of pages. These functions fail if the session's queue can't be read.

  /** A message from the person also lets those go on that are held. */
  enqueue(input: AgentEnqueueMessageInput, from: "person" | "workflow"): "started" | "queued" {
    const { sessionId, queueMessageId } = input;
    const queue = this.#load(sessionId);
    if (queue.dispatchingId === queueMessageId) return "started";
    if (queue.entries.some((entry) => idOf(entry) === queueMessageId)) return "queued";
    const queuedAt = Date.now();
    const entry = { input: from === "person" ? { writtenAt: queuedAt, ...input } : input, queuedAt };
    const earlier = from === "person" ? letGo(queue.entries) : queue.entries;
    this.#save(sessionId, input.dispatch === "now" ? [entry, ...earlier] : [...earlier, entry]);
    this.#tryDispatch(sessionId);
    if (queue.dispatchingId === queueMessageId) return "started";
    this.#tell(sessionId);
    return "queued";
  }

  /** Removes a message from the queue. If its run has already started, that goes on. */
  cancel({ sessionId, messageId }: { sessionId: string; messageId: string }): boolean {
    const { entries } = this.#load(sessionId);
    const kept = entries.filter((entry) => idOf(entry) !== messageId);
    if (kept.length === entries.length) return false;
    this.#change(sessionId, kept);
    return true;
  }

  move({ sessionId, sourceId, targetId, placement }: MoveQueuedMessageInput): boolean {
    const { entries } = this.#load(sessionId);
    const moved = entries.find((entry) => idOf(entry) === sourceId);
    const others = entries.filter((entry) => entry !== moved);
    const target = others.findIndex((entry) => idOf(entry) === targetId);
    if (!moved || target < 0) return false;
    this.#change(sessionId, others.toSpliced(placement === "after" ? target + 1 : target, 0, moved));
    return true;
  }

  /** From now on the waiting messages are for this model. */
  chooseModel(sessionId: string, model: ModelChoice): void {
    const { entries } = this.#load(sessionId);
    if (entries.length === 0) return;
    this.#change(
      sessionId,
      entries.map((entry) => ({ ...entry, input: { ...entry.input, ...model } })),
    );
  }

  /** The waiting messages, without the one whose run has started. */
  snapshot(sessionId: string): QueuedAgentMessage[] {
    const { entries, dispatchingId } = this.#load(sessionId);
    const admittedId = dispatchingId ?? this.#needs.admittedMessageId(sessionId);
    return entries
      .filter((entry) => idOf(entry) !== admittedId)
      .map((entry) => {
        const { input, queuedAt, isHeld } = entry;
        return {
          input: { ...input },
          queuedAt,
          ...(isHeld && { isHeld }),
          ...(isStale(entry) && { isStale: true }),
        };
      });
  }

  // For the core, and for pages that ask for all sessions. If a queue can't be read, these functions only log the error.

  /** The waiting messages of all sessions. */
  snapshotAll(): QueuedAgentMessage[] {
    return this.#needs.list().flatMap((sessionId) => this.#attempt(sessionId, () => this.snapshot(sessionId)) || []);
  }

  hasPending(sessionId: string): boolean {
    return this.#attempt(sessionId, () => {
      const { entries, dispatchingId } = this.#load(sessionId);
      return dispatchingId !== undefined || entries.length > 0;
    });
  }

  /**
   * What waits now stays until `letGoOn`. After a day, what waits since a stop by the person needs its own order to be
   * sent.
   */
  hold(sessionId: string, because: "stop" | "failure" = "stop"): void {
    const stoppedAt = because === "stop" ? Date.now() : undefined;
    this.#attempt(sessionId, () =>
      this.#setHeld(sessionId, (entries) =>
        entries.map((entry) => ({ ...entry, isHeld: true, stoppedAt: entry.stoppedAt ?? stoppedAt })),
      ),
    );
  }

  /** Called when the person has the session work again. */
  letGoOn(sessionId: string): void {
    this.#attempt(sessionId, () => this.#setHeld(sessionId, letGo));
  }

  /** Called if the session may be free now: a run or a stop is over, a page follows it, or a background task is done. */
  onSessionAvailable(sessionId: string): void {
    this.#attempt(sessionId, () => this.#tryDispatch(sessionId));
  }

  /** `servedId` is the id of the queued message that the run was for. */
  onRunComplete(sessionId: string, servedId: string | undefined): void {
    this.#attempt(sessionId, () => {
      if (servedId === undefined || this.#finish(sessionId, servedId)) this.#tryDispatch(sessionId);
    });
  }

  /** Called when the interrupted run of this message goes on. `onRunComplete` must follow. */
  resume(sessionId: string, messageId: string): void {
    this.#attempt(sessionId, () => {
      const queue = this.#load(sessionId);
      if (queue.entries.some((entry) => idOf(entry) === messageId)) queue.dispatchingId = messageId;
    });
  }

  /** Called when the interrupted run of this message was given up. */
  drop(sessionId: string, messageId: string): void {
    this.#attempt(sessionId, () => this.cancel({ sessionId, messageId }));
  }

  /** Called when the session is deleted. */
  clear(sessionId: string): void {
    this.#attempt(sessionId, () => {
      this.#load(sessionId).entries = [];
      this.#needs.remove(sessionId);
      this.#tell(sessionId);
      this.#queues.delete(sessionId);
    });
  }

  #tryDispatch(sessionId: string): void {
    const queue = this.#load(sessionId);
    const next = queue.entries.find(({ isHeld }) => !isHeld);
    if (!next || queue.dispatchingId !== undefined || this.#needs.isBusy(sessionId)) return;
    const page = this.#needs.getTargetPage(sessionId);
    if (!page?.alive()) return;

    const messageId = idOf(next);
    const start = this.#needs.reserveStart(sessionId);
    const run = {
      startedAt: Date.now(),
      runGeneration: this.#needs.reserveRunGeneration(sessionId),
      userMessageUuid: messageId,
    };
    queue.dispatchingId = messageId;
    try {
      this.#needs.sendStarted(page, toStatus(next, run));
    } catch (error) {
      console.error(`[Agent 服务] 排队消息状态发送失败: sessionId=${sessionId}`, error);
      // Releasing the start doesn't lead to another try, since the same page would fail again.
      start.release();
      queue.dispatchingId = undefined;
      return;
    }
    this.#tell(sessionId);
    // Delayed, so that the caller first learns that the message has started. The run keeps the present data folder.
    withAgentDataScope(() =>
      setImmediate(async () => {
        try {
          await this.#needs.startRun({ ...next.input, ...run }, page, start);
        } catch (error) {
          console.error(`[Agent 服务] 排队消息启动失败: sessionId=${sessionId}`, error);
        }
        if (queue.dispatchingId === messageId) this.onRunComplete(sessionId, messageId);
      }),
    );
  }

  /**
   * Removes the message from the queue. Returns false if it never reached the transcript; it then stays in the queue.
   */
  #finish(sessionId: string, messageId: string): boolean {
    const queue = this.#load(sessionId);
    if (queue.dispatchingId === messageId) queue.dispatchingId = undefined;
    const entries = queue.entries.filter((entry) => idOf(entry) !== messageId);
    if (entries.length === queue.entries.length) return true;
    if (!this.#needs.isSaved(sessionId, messageId)) {
      this.#tell(sessionId);
      return false;
    }
    // Changed first, so that the message doesn't run again, even if the file can't be written.
    queue.entries = entries;
    this.#needs.save(sessionId, entries);
    return true;
  }

  #setHeld(sessionId: string, change: (entries: readonly WaitingMessage[]) => WaitingMessage[]): void {
    const queue = this.#load(sessionId);
    const changed = change(queue.entries);
    const isSame = ({ isHeld = false, stoppedAt }: WaitingMessage, index: number) =>
      isHeld === Boolean(queue.entries[index]?.isHeld) && stoppedAt === queue.entries[index]?.stoppedAt;
    if (changed.every(isSame)) return;
    // Changed first, so that it also counts if the file can't be written.
    queue.entries = changed;
    this.#tell(sessionId);
    this.#needs.save(sessionId, queue.entries);
  }

  #load(sessionId: string): SessionQueue {
    const known = this.#queues.get(sessionId);
    if (known) return known;
    const queue: SessionQueue = { entries: this.#needs.load(sessionId) };
    this.#queues.set(sessionId, queue);
    return queue;
  }

  #change(sessionId: string, entries: readonly WaitingMessage[]): void {
    this.#save(sessionId, entries);
    this.#tell(sessionId);
  }

  #save(sessionId: string, entries: readonly WaitingMessage[]): void {
    this.#needs.save(sessionId, entries);
    this.#load(sessionId).entries = entries;
  }

  #tell(sessionId: string): void {
    this.#needs.tellWaiting(sessionId, this.snapshot(sessionId));
  }

  #attempt<T>(sessionId: string, operation: () => T): T | false {
    try {
      return operation();
    } catch (error) {
      console.error(`[Agent 服务] 会话队列不可用: sessionId=${sessionId}`, error);
      return false;
    }
  }
}

function toStatus(
  { input }: QueuedAgentMessage,
  { startedAt, runGeneration }: Pick<QueuedMessageStatus, "startedAt" | "runGeneration">,
): QueuedMessageStatus {
  const { sessionId, queueMessageId: messageId, userMessage, rawUserMessage, writtenAt } = input;
  return { sessionId, messageId, status: "started", userMessage, rawUserMessage, writtenAt, startedAt, runGeneration };
}
