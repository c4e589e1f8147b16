// The chats that wait for the end of a run, saved to disk from the beginning. When the program quits, there is some
// time to send last messages. What is still open then, or after a crash, is sent at the next start.
import { randomUUID } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { describeInOneText } from "@velmora/shared/utils/errors/plain-failure.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import type { AgentServices, RunOutcome } from "../run/contracts.ts";
import { readJsonFileForUpdate, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { type BridgeLog, describeFailure } from "./bridge-log.ts";
import { pause } from "./platform-requests.ts";

export interface ChatWait {
  chatId: string;
  /** Absent while the message waits in line. */
  sessionId?: string;
  /** When the chat began to wait for a run. The message that is being answered was saved after that. */
  since?: number;
  /**
   * The chat has sent attachments, which wait for its next text in memory. Then there is no `since`, so that earlier versions of
   * the program pass over the entry. They would tell the chat of an interrupted run.
   */
  isForText?: boolean;
  /** Who has written. If the owner has removed the sender from the list meanwhile, nothing is sent. */
  senderId?: string;
  /** What the platform needs for a later answer, encrypted. Only some platforms have it. */
  returnAddress?: string;
  /** The card that shows the run, and the message that it replies to. */
  cardId?: string;
  replyToMessageId?: string;
  /** The run began elsewhere, and the chat only watches it. */
  isMirror?: boolean;
}

export const LOST_ATTACHMENTS = "⚠️ 之前收到的图片或文件一直没有处理，已经不在了。需要时请重新发送。";

interface StoredWait extends ChatWait {
  id: string;
  /** The start of the program during which the chat began to wait. Empty once its bot was replaced by a new one. */
  start: string;
}

export interface OpenWait {
  readonly id: string;
  change(fields: Partial<ChatWait>): void;
  /** Called when the chat has got its answer. */
  end(): void;
}

/** The last messages of all bots when the program quits. */
export class LastWords {
  readonly start = randomUUID();
  readonly #unsent = new Set<Promise<unknown>>();
  #phase: "open" | "closing" | "closed" = "open";

  /** True once the program is quitting. No new run begins for a chat then. */
  get isClosing(): boolean {
    return this.#phase !== "open";
  }

  beginClosing(): void {
    this.#phase = "closing";
  }

  /** True once the time for last messages is over. The rest is told at the next start. */
  get isClosed(): boolean {
    return this.#phase === "closed";
  }

  /** Quitting waits for this work. */
  hold(work: Promise<unknown>): void {
    const settled = work.then(
      () => {},
      () => {},
    );
    this.#unsent.add(settled);
    void settled.then(() => this.#unsent.delete(settled));
  }

  /** Resolves when all chats have got their message, or when the time is up. */
  async close(limitMs: number): Promise<void> {
    this.beginClosing();
    const late = new AbortController();
    const allSent = (async () => {
      // Runs that have just ended get the chance to send their message first.
      await setImmediate();
      while (this.#unsent.size > 0 && !late.signal.aborted) await Promise.all(this.#unsent);
    })();
    await Promise.race([allSent, pause(limitMs, late.signal)]);
    late.abort();
    this.#phase = "closed";
  }
}

/** The waiting chats of one bot. An error with their file never stops a run. */
export class ChatWaits {
  readonly #path: string;
  readonly #lastWords: LastWords;
  readonly #log: BridgeLog;
  /** One function for each waiting chat. Calling it lets the program quit. */
  readonly #settles = new Set<() => void>();

  constructor(path: string, lastWords: LastWords, log: BridgeLog) {
    this.#path = path;
    this.#lastWords = lastWords;
    this.#log = log;
  }

  begin(wait: ChatWait): OpenWait {
    const { start } = this.#lastWords;
    const id = randomUUID();
    this.#update((waits) => [...waits, { ...wait, id, start }]);
    // A quit has no use for a text, so it doesn't wait for one.
    return this.#open(id, !wait.isForText);
  }

  /** Returns the chats that an earlier start, or an earlier bot in this one's place, has left waiting, each only once. */
  takeOver(): (ChatWait & OpenWait)[] {
    const { start } = this.#lastWords;
    let left: StoredWait[];
    try {
      left = this.#read().filter((wait) => wait.start !== start);
    } catch (error) {
      this.#log.error("读取等待中的聊天失败:", describeFailure(error));
      return [];
    }
    if (left.length > 0) this.#update((waits) => waits.map((wait) => ({ ...wait, start })));
    return left.map((wait) => ({ ...wait, ...this.#open(wait.id) }));
  }

  /** Called when the person stops the bot: its chats get no more messages. */
  forget(): void {
    const { start } = this.#lastWords;
    this.#leave((waits) => waits.filter((wait) => wait.start !== start));
  }

  /** Called when a new bot takes this one's place, such as after a change of its settings. */
  handOver(): void {
    const { start } = this.#lastWords;
    this.#leave((waits) => waits.map((wait) => (wait.start === start ? { ...wait, start: "" } : wait)));
  }

  #leave(change: (waits: StoredWait[]) => StoredWait[]): void {
    if (this.#settles.size === 0) return;
    this.#update(change);
    for (const settle of this.#settles) settle();
    this.#settles.clear();
  }

  #open(id: string, holdsQuit = true): OpenWait {
    const told = Promise.withResolvers<void>();
    if (holdsQuit) this.#lastWords.hold(told.promise);
    this.#settles.add(told.resolve);
    return {
      id,
      change: (fields) =>
        this.#update((waits) => waits.map((wait) => (wait.id === id ? { ...wait, ...fields } : wait))),
      end: () => {
        if (this.#settles.delete(told.resolve)) this.#update((waits) => waits.filter((wait) => wait.id !== id));
        told.resolve();
      },
    };
  }

  /** Throws if the file can't be read. If it counted as empty, the waiting chats in it would be lost. */
  #read(): StoredWait[] {
    const stored = readJsonFileForUpdate(this.#path, { accepts: Array.isArray });
    return ((stored ?? []) as unknown[]).filter(isStoredWait);
  }

  #update(change: (waits: StoredWait[]) => StoredWait[]): void {
    if (this.#lastWords.isClosed) return;
    try {
      writeJsonFileAtomic(this.#path, change(this.#read()), { skipBackup: true });
    } catch (error) {
      this.#log.error("保存等待中的聊天失败:", describeFailure(error));
    }
  }
}

function isStoredWait(value: unknown): value is StoredWait {
  if (!isRecord(value) || (typeof value.since !== "number" && !value.isForText)) return false;
  const { id, start, chatId, sessionId = "", senderId = "", returnAddress = "", cardId = "" } = value;
  return [id, start, chatId, sessionId, senderId, returnAddress, cardId].every((field) => typeof field === "string");
}

/** Resolves when no run is in progress in the session. After a restart that is at once. */
export function untilRunEnds(
  agent: Pick<AgentServices["agent"], "isAgentSessionActive" | "onRunEnded">,
  { sessionId = "" }: ChatWait,
): Promise<void> {
  if (!agent.isAgentSessionActive(sessionId)) return Promise.resolve();
  return new Promise((resolve) => {
    const unsubscribe = agent.onRunEnded((run) => {
      if (run.sessionId !== sessionId) return;
      unsubscribe();
      resolve();
    });
  });
}

/** Reads from the transcript how a run has ended, and what it has said. */
export function readStoredEnd(
  sessions: Pick<AgentServices["sessions"], "getAgentSessionMeta" | "latestMessages">,
  { sessionId = "", since = 0 }: ChatWait,
): { outcome: RunOutcome; messages: SDKMessage[] } {
  const session = sessions.getAgentSessionMeta(sessionId);
  const messages = session ? messagesOfRun(sessions.latestMessages(sessionId), since) : [];
  const last = messages.findLast(({ type }) => type === "assistant" || type === "result");
  if (session?.durablePending || !last) return { outcome: { status: "paused" }, messages };
  if (last.type === "assistant" && last._errorCode) {
    return { outcome: { status: "failed", error: describeInOneText(last) }, messages };
  }
  // A pause or a crash, after which somebody has given the run up.
  const isHalf = last.type !== "result" || last.subtype === "paused";
  return { outcome: { status: isHalf ? "paused" : "finished" }, messages };
}

/** What follows the last message that was written since then. Empty if nobody has written any. */
function messagesOfRun(latest: Iterable<SDKMessage>, since: number): SDKMessage[] {
  const found: SDKMessage[] = [];
  for (const message of latest) {
    if (isFromPerson(message) && message._createdAt !== undefined)
      return message._createdAt >= since ? found.reverse() : [];
    found.push(message);
  }
  return [];
}
