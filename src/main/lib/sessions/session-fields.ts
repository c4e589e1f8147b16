// What the fields of a session's record are: a new one gets a row here.
import { PERSONAL_DEFAULT_AGENT_SESSION_TITLE } from "@velmora/shared/config/session-titles.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { defineFields, type FieldKinds } from "../storage/record-fields.ts";

type Mark =
  /** A change doesn't bring the session back from the archive. Most are made by a run while it goes on. */
  | "quiet"
  /** A change of nothing else doesn't make the session newer. */
  | "timeless"
  /** In a session that another one has created, only such changes bring it back from the archive. */
  | "personal"
  /** A run notes it for itself. If nothing else changes but the time, nobody is told. */
  | "untold"
  /** Means nothing on another computer, so no backup has it. */
  | "local";

type Kinds = FieldKinds<AgentSessionMeta>;

const FIELDS: { readonly [Field in keyof Kinds]: readonly [Kinds[Field], ...Mark[]] } = {
  id: ["text"],
  title: ["text", "personal"],
  autoTitleFallback: ["text"],
  createdAt: ["number"],
  updatedAt: ["number"],
  pinned: ["flag"],
  pinnedAt: ["number"],
  starred: ["flag", "quiet", "timeless"],
  archived: ["flag"],
  archivedAt: ["number"],
  channelId: ["text"],
  modelId: ["text"],
  reasoningLevel: ["text"],
  openAIThinkingLevel: ["text"],
  codexFastMode: ["flag"],
  permissionMode: ["text"],
  agentRuntime: ["text"],
  workspaceId: ["text"],
  agentCwdMode: ["text"],
  activeWorktree: ["record", "local"],
  attachedDirectories: ["texts", "local"],
  attachedFiles: ["texts", "local"],
  sdkSessionId: ["text", "quiet", "untold", "local"],
  piSessionFile: ["text", "quiet", "untold", "local"],
  leftMemories: ["texts", "untold", "local"],
  piEntryBindings: ["record", "quiet", "untold", "local"],
  toldSpecialistReplies: ["record", "local"],
  durablePending: ["flag", "quiet", "local"],
  durableInput: ["record", "quiet", "untold", "local"],
  resumeAtMessageUuid: ["text", "quiet", "untold", "local"],
  forkSourceDir: ["text", "local"],
  forkSourceSdkSessionId: ["text", "local"],
  legacyTranscript: ["record"],
  stoppedByUser: ["flag", "quiet"],
  unseenEnd: ["text", "quiet", "timeless"],
  completedButUnconfirmed: ["flag", "personal"],
  manualWorking: ["flag"],
  parentSessionId: ["text"],
  rootSessionId: ["text"],
  sourceDelegationId: ["text"],
  delegationRole: ["text"],
  delegationGoal: ["text"],
  delegationDepth: ["number"],
  delegationModelFallbackNote: ["text"],
  delegationStatus: ["text", "quiet"],
  endToldBy: ["text", "timeless", "untold"],
  sourceMentionMessageUuid: ["text"],
  sourceAutomationId: ["text"],
  automationGraduated: ["flag"],
  specialistId: ["text"],
  specialistSnapshot: ["record"],
  tenantId: ["number"],
  teamAgentId: ["number"],
  configVersionId: ["number"],
  teamAgentBindingRevision: ["text"],
};

const marks = new Map<string, readonly string[]>(Object.entries(FIELDS));
const kinds = Object.fromEntries(Object.entries(FIELDS).map(([field, [kind]]) => [field, kind])) as Kinds;

export const sessionFields = defineFields<AgentSessionMeta>("会话", kinds);

export const isMarked = (mark: Mark) => (field: string) => marks.get(field)?.includes(mark) === true;

/** A stored record with a bad field loses that field. */
export function soundSession(stored: AgentSessionMeta): AgentSessionMeta {
  const session = sessionFields.dropBad(stored);
  const { title, createdAt, updatedAt } = session;
  return {
    ...session,
    title: title ?? PERSONAL_DEFAULT_AGENT_SESSION_TITLE,
    createdAt: createdAt ?? updatedAt ?? 0,
    updatedAt: updatedAt ?? createdAt ?? 0,
  };
}
