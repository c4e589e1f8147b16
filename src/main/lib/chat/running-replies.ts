// The chat replies that are being written: at most one for each conversation. It knows nothing of how they are made, so that
// stopping and quitting load nothing.

export interface ReplySignals {
  /** The reply ends at its next request. A tool that runs is waited for. */
  stop: AbortSignal;
  /** The program ends, and nothing is waited for. */
  quit: AbortSignal;
}

interface RunningReply {
  stop: AbortController;
  quit: AbortController;
  /** Never fails. */
  ended: Promise<unknown>;
}

const newest = new Map<string, RunningReply>();
/** Also those that a newer one is waiting for. */
const running = new Set<RunningReply>();

/** It can be stopped from this moment on. A reply that the conversation has already is stopped first. */
export async function runReply(conversationId: string, write: (signals: ReplySignals) => Promise<void>): Promise<void> {
  const [stop, quit] = [new AbortController(), new AbortController()];
  const done = stopGeneration(conversationId).then(() => write({ stop: stop.signal, quit: quit.signal }));
  const reply = { stop, quit, ended: Promise.allSettled([done]) };
  newest.set(conversationId, reply);
  running.add(reply);
  try {
    await done;
  } finally {
    running.delete(reply);
    if (newest.get(conversationId) === reply) newest.delete(conversationId);
  }
}

/** Over when the reply has ended. */
export async function stopGeneration(conversationId: string): Promise<void> {
  const reply = newest.get(conversationId);
  if (!reply) return;
  reply.stop.abort();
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
