// Sessions of the retired runtime can be read and referred to, but not continued.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";

/** Why the session can't go on, or null. */
export function getLegacyClaudeContinuationBlocker(
  session: Pick<AgentSessionMeta, "legacyTranscript"> | undefined,
): { title: string; message: string } | null {
  if (!session?.legacyTranscript?.continuationRequired) return null;
  return {
    title: "这是旧版本的工作",
    message: "它只能查看。请新建一项工作，并引用它来继续。",
  };
}
