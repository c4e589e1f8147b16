// The chat replies that are being written, at most one for each conversation. This file doesn't import what writes
// them, so that stopping and quitting load nothing.
import type { ReplySoFar } from "@velmora/shared/types/chat.ts";

export interface ReplySignals {
  /** Ends the reply before its next request. A running tool is still waited for. */
  stop: AbortSignal;
  /** Fires when the program ends. Then nothing is waited for. */
  quit: AbortSignal;
  /** The reply as it is so far, for pages that are opened meanwhile. */
  soFar?: ReplySoFar;
}

interface RunningReply {
  stop: AbortController;
  quit: AbortController;
  signals: ReplySignals;
  /** Never fails. */
  ended: Promise<unknown>;
}

const newest = new Map<string, RunningReply>();
/** All replies that are still being written, including those that are about to be replaced by a newer one. */
const running = new Set<RunningReply>();

/** Writes a reply, which can be stopped from now on. An earlier reply of the conversation is stopped first. */
export async function runReply(conversationId: string, write: (signals: ReplySignals) => Promise<void>): Promise<void> {
  const [stop, quit] = [new AbortController(), new AbortController()];
  const signals: ReplySignals = { stop: stop.signal, quit: quit.signal };
  const done = stopGeneration(conversationId).then(() => write(signals));
  const reply = { stop, quit, signals, ended: Promise.allSettled([done]) };
  newest.set(conversationId, reply);
  running.add(reply);
  try {
    await done;
  } finally {
    running.delete(reply);
    if (newest.get(conversationId) === reply) newest.delete(conversationId);
  }
}

/** The part of the reply that pages have got so far. */
export function getReplySoFar(conversationId: string): ReplySoFar | undefined {
  return newest.get(conversationId)?.signals.soFar;
}

/** Resolves when the reply has ended. */
export async function stopGeneration(conversationId: string): Promise<void> {
  const reply = newest.get(conversationId);
  if (!reply) return;
  reply.stop.abort();
  if (reply.signals.soFar) reply.signals.soFar.stopping = true;
  console.log(`[聊天服务] 已中止对话: ${conversationId}`);
  await reply.ended;
}

/** Resolves when all that was written so far is stored. */
export async function stopAllGenerations(): Promise<void> {
  for (const { stop, quit } of running) {
    stop.abort();
    quit.abort();
  }
  await Promise.all([...running].map(({ ended }) => ended));
}
