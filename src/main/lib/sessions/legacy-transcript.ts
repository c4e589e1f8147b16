// Sessions of the retired runtime can be read and referred to, but not continued.
import { AGENT_RUNTIME_LABEL } from "@velmora/shared/config/agent-runtime.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";

/** Why the session can't go on, or null. */
export function getLegacyClaudeContinuationBlocker(
  session: Pick<AgentSessionMeta, "legacyTranscript"> | undefined,
): { title: string; message: string } | null {
  if (!session?.legacyTranscript?.continuationRequired) return null;
  return {
    title: "历史会话需要迁移",
    message: `这是已退役 Claude runtime 的只读历史会话。请新建 ${AGENT_RUNTIME_LABEL} 会话，并通过会话引用带入此历史。`,
  };
}
