// Loads the state from before the page was opened: active runs, queued messages and open questions. New events may
// arrive at the same time.
import { showQueue } from "../../conversation/sending/queue-upkeep.ts";
import { catchUp } from "../../rules/live-messages.ts";
import { mergeRunStarted } from "../../rules/run-identity.ts";
import { batch } from "../../state/batch.ts";
import { setMapKey } from "../../state/collections.ts";
import { sessionCurrentRunIdAtom } from "../../state/files.ts";
import { agentMessagesAtom } from "../../state/messages.ts";
import {
  addRequest,
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../../state/requests.ts";
import { runStateAtomFamily } from "../../state/runs.ts";
import type { ListenerContext } from "./listener-context.ts";

/** `flushStream` applies the events that are waiting for the next frame. */
export async function loadCurrentState(context: ListenerContext, flushStream: () => void): Promise<void> {
  await Promise.all([
    report("恢复运行状态", loadActiveRuns(context, flushStream)),
    report("恢复待处理请求", loadPendingRequests(context)),
  ]);
  await report("恢复队列消息", loadQueuedMessages(context));
}

async function report(what: string, load: Promise<void>): Promise<void> {
  await load.catch((error) => console.error(`[GlobalAgentListeners] ${what}失败:`, error));
}

async function loadActiveRuns({ store, completedRuns }: ListenerContext, flushStream: () => void): Promise<void> {
  const runs = await pageBridge.listActiveAgentSessionSnapshots();
  flushStream();
  batch(store, (_get, set) => {
    for (const { messages, ...run } of runs) {
      if (messages) {
        set(agentMessagesAtom, (all) =>
          setMapKey(all, run.sessionId, catchUp(all.get(run.sessionId) ?? [], messages, run.startedAt)),
        );
      }
      set(runStateAtomFamily(run.sessionId), (state) => mergeRunStarted(state, run, completedRuns.get(run.sessionId)));
      set(sessionCurrentRunIdAtom, (ids) => setMapKey(ids, run.sessionId, String(run.startedAt)));
    }
  });
}

/** Requests that were answered while the core was responding are left out. */
async function loadPendingRequests({ store, settledIds }: ListenerContext): Promise<void> {
  const { permissions, askUsers, exitPlans } = await pageBridge.getPendingRequests();
  const isOpen = ({ requestId }: { requestId: string }) => !settledIds.has(requestId);
  batch(store, (_get, set) => {
    for (const request of permissions.filter(isOpen)) {
      addRequest(set, pendingPermissionRequestsAtom, request.sessionId, request);
    }
    for (const request of askUsers.filter(isOpen)) {
      addRequest(set, pendingAskUserRequestsAtom, request.sessionId, request);
    }
    for (const request of exitPlans.filter(isOpen)) {
      addRequest(set, pendingPlanApprovalsAtom, request.sessionId, request);
    }
  });
}

async function loadQueuedMessages({ store }: ListenerContext): Promise<void> {
  const queues = Map.groupBy(await pageBridge.listQueuedAgentMessages(), ({ input }) => input.sessionId);
  for (const [sessionId, waiting] of queues) showQueue(store, sessionId, waiting);
}
