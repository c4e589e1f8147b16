// The chat replies that are being written: at most one for each conversation. It knows nothing of how they are made, so that
// stopping and quitting load nothing.
import type { ReplySoFar } from "@velmora/shared/types/chat.ts";

export interface ReplySignals {
  /** The reply ends at its next request. A tool that runs is waited for. */
  stop: AbortSignal;
  /** The program ends, and nothing is waited for. */
  quit: AbortSignal;
  /** Set while it is being written, for a page that joins late. */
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
/** Also those that a newer one is waiting for. */
const running = new Set<RunningReply>();

/** It can be stopped from this moment on. A reply that the conversation has already is stopped first. */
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

/** As far as the events have told of it. */
export function getReplySoFar(conversationId: string): ReplySoFar | undefined {
  return newest.get(conversationId)?.signals.soFar;
}

/** Over when the reply has ended. */
export async function stopGeneration(conversationId: string): Promise<void> {
  const reply = newest.get(conversationId);
  if (!reply) return;
  reply.stop.abort();
  if (reply.signals.soFar) reply.signals.soFar.stopping = true;
  console.log(`[聊天服务] 已中止对话: ${conversationId}`);
  await reply.ended;
}

/** Over when what they had written is stored. */
export async function stopAllGenerations(): Promise<void> {
  for (const { stop, quit } of running) {
    stop.abort();
    quit.abort();
  }
  await Promise.all([...running].map(({ ended }) => ended));
}
