// What the fields of a session's record must be.
import { PERSONAL_DEFAULT_AGENT_SESSION_TITLE } from "@velmora/shared/config/session-titles.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { defineFields } from "../storage/record-fields.ts";

export const SESSION_FIELDS = defineFields<AgentSessionMeta>("会话", {
  id: "text",
  title: "text",
  autoTitleFallback: "text",
  createdAt: "number",
  updatedAt: "number",
  pinned: "flag",
  pinnedAt: "number",
  starred: "flag",
  archived: "flag",
  channelId: "text",
  modelId: "text",
  reasoningLevel: "text",
  openAIThinkingLevel: "text",
  codexFastMode: "flag",
  permissionMode: "text",
  agentRuntime: "text",
  workspaceId: "text",
  agentCwdMode: "text",
  activeWorktree: "record",
  attachedDirectories: "texts",
  attachedFiles: "texts",
  sdkSessionId: "text",
  piSessionFile: "text",
  leftMemories: "texts",
  piEntryBindings: "record",
  toldSpecialistReplies: "record",
  durablePending: "flag",
  durableInput: "record",
  resumeAtMessageUuid: "text",
  forkSourceDir: "text",
  forkSourceSdkSessionId: "text",
  legacyTranscript: "record",
  stoppedByUser: "flag",
  unseenEnd: "text",
  completedButUnconfirmed: "flag",
  manualWorking: "flag",
  parentSessionId: "text",
  rootSessionId: "text",
  sourceDelegationId: "text",
  delegationRole: "text",
  delegationGoal: "text",
  delegationDepth: "number",
  delegationModelFallbackNote: "text",
  delegationStatus: "text",
  endToldBy: "text",
  sourceMentionMessageUuid: "text",
  sourceAutomationId: "text",
  automationGraduated: "flag",
  specialistId: "text",
  specialistSnapshot: "record",
  tenantId: "number",
  teamAgentId: "number",
  configVersionId: "number",
  teamAgentBindingRevision: "text",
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
