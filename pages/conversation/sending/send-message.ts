import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { removeMapKey } from "../../shell/state/collections.ts";
import { agentDraftsAtom } from "../../shell/state/composer.ts";
import { sessionRunningAtomFamily } from "../../shell/state/run-state.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { workAtomFamily } from "../work.ts";
import { returnToComposer } from "./composer-content.ts";
import { startRun } from "./start-run.ts";

/** Sends what stands in the composer. A message that the core does not take comes back. */
export async function sendComposerMessage(store: Store, sessionId: string): Promise<void> {
  const work = store.get(workAtomFamily(sessionId));
  const { channelId } = work;
  const text = (store.get(agentDraftsAtom).get(sessionId) ?? "").trim();
  const history = store.get(sessionHistoryAtomFamily(sessionId));
  if (!text || !channelId || !work.hasUsableModel || !history.isLoaded) return;
  if (store.get(sessionRunningAtomFamily(sessionId)).running) return;
  if (history.isLoading) {
    toast.info("上一轮消息正在同步", { description: "请稍等片刻再发送；队列会在同步完成后继续。" });
    return;
  }
  store.set(agentDraftsAtom, (drafts) => removeMapKey(drafts, sessionId));
  const outcome = await startRun(store, { ...work, channelId }, { userMessage: text, rawUserMessage: text });
  if (outcome.isTaken) return;
  returnToComposer(store, sessionId, { text });
  toast.error("消息未发送，请稍后重试", { description: outcome.reason });
}
