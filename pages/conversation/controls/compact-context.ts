import { createUserMessage } from "@velmora/shared/utils/user-message.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { batch } from "../../state/batch.ts";
import { setMapKey, setMapList } from "../../state/collections.ts";
import { queuedMessagesAtomFamily } from "../../state/composer.ts";
import { agentMessagesAtom } from "../../state/messages.ts";
import { runStateAtomFamily, sessionRunningAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { until } from "../../state/until.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { requestRun, runInput } from "../sending/start-run.ts";
import { syncWithCore } from "../sending/sync-with-core.ts";
import { readySession } from "../session.ts";
import { retryLastMessage } from "./retry-reply.ts";

const COMPACT_COMMAND = "/compact";

/** For a reply that failed because the context was full: compacts the context, then requests the reply again. */
export async function compactAndRetry(store: Store, sessionId: string): Promise<void> {
  const { messages } = store.get(sessionHistoryAtomFamily(sessionId));
  const failed = messages.findLast((message) => message.type === "assistant");
  if (!(await compactSession(store, sessionId))) return;
  await until(store, sessionRunningAtomFamily(sessionId), ({ running }) => !running);
  const status = store.get(runStateAtomFamily(sessionId))?.contextCompaction?.status;
  // If a message is waiting, it is sent instead of the retry. "noop" means that there was nothing to compact. If the
  // context is still too long, the retry fails with the same error.
  const isNext = store.get(queuedMessagesAtomFamily(sessionId)).length === 0;
  // Then nothing was compacted, either.
  if (store.get(stoppedByUserAtom).has(sessionId)) return;
  if (isNext && (status === "success" || status === "noop")) await retryLastMessage(store, sessionId, failed?.uuid);
}

/**
 * Compacts the model's context in a separate run, which is shown as progress instead of a message. Returns whether the
 * run was started.
 */
export async function compactSession(store: Store, sessionId: string): Promise<boolean> {
  const session = readySession(store.get, sessionId);
  if (!session || store.get(sessionRunningAtomFamily(sessionId)).running) return false;
  const startedAt = Date.now();
  const command = createUserMessage(COMPACT_COMMAND, crypto.randomUUID());
  const runState = runStateAtomFamily(sessionId);
  const before = store.get(runState);
  batch(store, (_get, set) => {
    set(agentMessagesAtom, (all) => setMapKey(all, sessionId, [...(all.get(sessionId) ?? []), command]));
    set(runState, {
      model: session.modelId,
      ...before,
      running: true,
      startedAt,
      runGeneration: undefined,
      isCompacting: true,
      compactInFlight: true,
      contextCompaction: { status: "running" },
    });
  });
  const outcome = await requestRun({
    ...runInput(session, startedAt),
    userMessage: COMPACT_COMMAND,
    userMessageUuid: command.uuid,
  });
  if (outcome.isTaken) return true;
  batch(store, (_get, set) => {
    set(agentMessagesAtom, (all) =>
      setMapList(
        all,
        sessionId,
        (all.get(sessionId) ?? []).filter((message) => message !== command),
      ),
    );
    set(runState, (state) => (state?.startedAt === startedAt ? before : state));
  });
  toast.error("上下文未能压缩", { description: outcome.reason || "请稍后再试" });
  await syncWithCore(store, sessionId);
  return false;
}
