import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { batch } from "../../shell/state/batch.ts";
import { setMapKey, setMapList } from "../../shell/state/collections.ts";
import { agentMessagesAtom } from "../../shell/state/messages.ts";
import { sessionRunningAtomFamily, sessionRuntimeAtomFamily } from "../../shell/state/run-state.ts";
import { createLocalUserMessage, requestRun, runInput } from "../sending/start-run.ts";
import { syncWithCore } from "../sending/sync-with-core.ts";
import { readyWork } from "../work.ts";

const COMPACT_COMMAND = "/compact";

/** Makes room in the model's context. It is a run of its own, shown as progress and not as a message. */
export async function compactSession(store: Store, sessionId: string): Promise<void> {
  const work = readyWork(store.get, sessionId);
  if (!work || store.get(sessionRunningAtomFamily(sessionId)).running) return;
  const startedAt = Date.now();
  const command = createLocalUserMessage(COMPACT_COMMAND, crypto.randomUUID());
  const runtime = sessionRuntimeAtomFamily(sessionId);
  const before = store.get(runtime);
  batch(store, (_get, set) => {
    set(agentMessagesAtom, (all) => setMapKey(all, sessionId, [...(all.get(sessionId) ?? []), command]));
    set(runtime, {
      model: work.modelId,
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
    ...runInput(work, startedAt),
    userMessage: COMPACT_COMMAND,
    userMessageUuid: command.uuid,
  });
  if (outcome.isTaken) return;
  batch(store, (_get, set) => {
    set(agentMessagesAtom, (all) =>
      setMapList(
        all,
        sessionId,
        (all.get(sessionId) ?? []).filter((message) => message !== command),
      ),
    );
    set(runtime, (state) => (state?.startedAt === startedAt ? before : state));
  });
  toast.error("上下文未能压缩", { description: outcome.reason || "请稍后再试" });
  await syncWithCore(store, sessionId);
}
