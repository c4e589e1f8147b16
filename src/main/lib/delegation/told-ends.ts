// Knows which children have ended without their parent knowing what came out of it. Each child's session names the tool
// call that has told the parent. It counts only if the conversation holds the call's result: a pause, a stop or a crash
// may have come in between.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import { withPauses } from "../storage/with-pauses.ts";
import type { Parent } from "./delegation-context.ts";

/**
 * Identifies the reply of a specialist whom the person has named: the parent is told of it with a message. The key changes
 * when the specialist has continued to work.
 */
export const replyKey = ({ id, piEntryBindings = {} }: AgentSessionMeta) =>
  `${id} ${Object.keys(piEntryBindings).length}`;

/** Those of the parent's children that have ended, and whose end it doesn't know. */
export async function findUntoldEnds(
  { sessionId, delegations: { agents } }: Parent,
  children: readonly AgentSessionMeta[],
): Promise<AgentSessionMeta[]> {
  const { toldSpecialistReplies = {} } = agents.sessions.getAgentSessionMeta(sessionId) ?? {};
  const ended = children.filter(
    (child) =>
      child.endToldBy !== undefined &&
      child.delegationStatus !== "running" &&
      !Object.hasOwn(toldSpecialistReplies, replyKey(child)),
  );
  const unheard = new Set(ended.flatMap(({ endToldBy }) => endToldBy || []));
  const firstAt = Math.min(...ended.map(({ createdAt }) => createdAt));
  function* newestFirst() {
    yield* agents.agent.getLiveAgentSessionSDKMessages(sessionId).reverse();
    yield* agents.sessions.latestMessages(sessionId);
  }
  for await (const message of withPauses(unheard.size > 0 ? newestFirst() : [])) {
    for (const id of resultsIn(message)) unheard.delete(id);
    const isEarlier = isFromPerson(message) && (message._createdAt ?? 0) < firstAt;
    if (unheard.size === 0 || isEarlier) break;
  }
  return ended.filter(({ endToldBy }) => !endToldBy || unheard.has(endToldBy));
}

function resultsIn(message: SDKMessage): string[] {
  if (message.type !== "user" || typeof message.message.content === "string") return [];
  return message.message.content.flatMap((block) =>
    block.type === "tool_result" && !block.is_error ? [block.tool_use_id] : [],
  );
}

/** Notes that this tool call tells the parent of these delegations, as far as they have ended. */
export async function noteToldEnds(parent: Parent, callId: string, told: readonly { delegationId: string }[]) {
  const { delegations, sessionId } = parent;
  const ids = new Set(told.map(({ delegationId }) => delegationId));
  const children = delegations.childrenOf(sessionId).filter((child) => ids.has(child.sourceDelegationId!));
  for (const { id } of await findUntoldEnds(parent, children)) {
    try {
      delegations.agents.sessions.updateAgentSessionMeta(id, { endToldBy: callId });
    } catch (error) {
      // The parent is then told once more.
      console.error(`[协作工具] 保存委派状态失败: ${id}`, error);
    }
  }
}
