// What the fields of a session's record must be.
import { PERSONAL_DEFAULT_AGENT_SESSION_TITLE } from "@velmora/shared/config/session-titles.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { defineFields } from "../storage/record-fields.ts";

export const SESSION_FIELDS = defineFields<AgentSessionMeta>("会话", {
  text: [
    "title",
    "autoTitleFallback",
    "channelId",
    "modelId",
    "reasoningLevel",
    "openAIThinkingLevel",
    "permissionMode",
    "workspaceId",
    "agentCwdMode",
    "sdkSessionId",
    "piSessionFile",
    "parentSessionId",
    "rootSessionId",
    "sourceDelegationId",
    "delegationRole",
    "delegationGoal",
    "delegationModelFallbackNote",
    "delegationStatus",
    "endToldBy",
    "unseenEnd",
    "sourceMentionMessageUuid",
    "sourceAutomationId",
    "specialistId",
  ],
  number: ["createdAt", "updatedAt", "pinnedAt", "delegationDepth"],
  flag: [
    "pinned",
    "starred",
    "archived",
    "codexFastMode",
    "durablePending",
    "stoppedByUser",
    "completedButUnconfirmed",
    "manualWorking",
    "automationGraduated",
  ],
  texts: ["attachedDirectories", "attachedFiles"],
  record: [
    "activeWorktree",
    "piEntryBindings",
    "durableInput",
    "legacyTranscript",
    "specialistSnapshot",
    "toldSpecialistReplies",
  ],
});

/** A stored record with a bad field loses that field. */
export function soundSession(stored: AgentSessionMeta): AgentSessionMeta {
  const session = SESSION_FIELDS.dropBad(stored);
  const { title, createdAt, updatedAt } = session;
  return {
    ...session,
    title: title ?? PERSONAL_DEFAULT_AGENT_SESSION_TITLE,
    createdAt: createdAt ?? updatedAt ?? 0,
    updatedAt: updatedAt ?? createdAt ?? 0,
  };
}
