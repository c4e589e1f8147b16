// The cost of a session according to the service, including the sessions of its workflow steps and delegated tasks.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { childrenOf } from "@velmora/shared/utils/session-tree.ts";
import { useAtomValue, useStore } from "jotai";
import { useEffect, useState } from "react";
import { sessionRunningAtomFamily } from "../../state/runs.ts";
import { agentSessionsAtom } from "../../state/sessions.ts";
import { readAccount } from "./ask-account.ts";
import { formatYuan } from "./billing-rules.ts";

const REFRESH_MS = 15_000;
const AFTER_WORKFLOW_CHANGE_MS = 1500;

interface SessionCost {
  used?: string;
  hasCollaborators?: boolean;
  /** Whether the last request has failed, so that the amount may be outdated. */
  isStale?: boolean;
}

/** Use the session's id as `key`. Otherwise the badge would continue to show the amount of the previous session. */
export function SessionCostBadge({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const running = useAtomValue(sessionRunningAtomFamily(sessionId));
  const [{ used, hasCollaborators, isStale }, setCost] = useState<SessionCost>({});

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again when a run starts or ends
  useEffect(() => {
    let isGone = false;
    let isLoading = false;
    let wait: ReturnType<typeof setTimeout> | undefined;
    const load = async () => {
      if (isLoading) return;
      isLoading = true;
      const change = await readCost(sessionId, store.get(agentSessionsAtom)).catch(() => ({ isStale: true }));
      isLoading = false;
      if (!isGone) setCost((cost) => ({ ...cost, ...change }));
    };
    void load();
    const timer = setInterval(load, REFRESH_MS);
    window.addEventListener("focus", load);
    const unsubscribe = pageBridge.onWorkflowChanged((changed) => {
      if (changed !== sessionId) return;
      clearTimeout(wait);
      wait = setTimeout(load, AFTER_WORKFLOW_CHANGE_MS);
    });
    return () => {
      isGone = true;
      clearInterval(timer);
      clearTimeout(wait);
      window.removeEventListener("focus", load);
      unsubscribe();
    };
  }, [store, sessionId, running]);

  return (
    <span
      className="mr-auto truncate pl-1 tabular-nums"
      title="服务端该工作的全部已结算费用，包含工作流协作者；未结算请求完成后自动更新，没有标价的模型记为 ¥0.00。详情可在账户中查看"
    >
      本工作累计已用 {formatYuan(used)}
      {hasCollaborators && " · 含工作流协作"}
      {isStale && " · 更新暂不可用"}
    </span>
  );
}

async function readCost(sessionId: string, sessions: readonly AgentSessionMeta[]): Promise<SessionCost> {
  const runs = await pageBridge.listWorkflowRuns(sessionId);
  const ofSteps = runs.flatMap(({ steps }) => steps.map((step) => step.sessionId)).filter(Boolean);
  const children = childrenOf(sessions, sessionId).map(({ id }) => id);
  const session_ids = [...new Set([sessionId, ...ofSteps, ...children])];
  const { used_cny } = await readAccount({ action: "work-usage", session_ids }, "workUsage", "服务未返回工作费用");
  return { used: used_cny, hasCollaborators: ofSteps.length > 0, isStale: false };
}
