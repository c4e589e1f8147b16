// The record of a task that an agent has given to a child session.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { DelegationStatus } from "@velmora/shared/types/agent-session.ts";
import type { DelegationBlockedEvent } from "@velmora/shared/types/agent-stream.ts";
import type { ReasoningLevel } from "@velmora/shared/types/model-channel.ts";

/** Includes those that a call is about to start. */
export const MAX_RUNNING_DELEGATIONS_PER_PARENT = 50;
export const MAX_RETAINED_FINISHED_DELEGATIONS = 200;
export const DEFAULT_DELEGATION_WAIT_SECONDS = 3600;
export const MAX_DELEGATION_WAIT_SECONDS = 7200;

export const DELEGATION_ROLES = ["explore", "research", "implement", "review", "custom"] as const;

export type DelegationRole = (typeof DELEGATION_ROLES)[number];

export interface DelegationRecord {
  delegationId: string;
  parentSessionId: string;
  childSessionId: string;
  channelId: string;
  modelId?: string;
  thinkingLevel?: ReasoningLevel;
  /** The child session's title, also after it has changed. */
  title: string;
  role: DelegationRole;
  /** The beginning of the task. */
  goal: string;
  permissionMode: VelmoraPermissionMode;
  status: DelegationStatus;
  startedAt: number;
  /** Absent while the child is running. */
  completedAt?: number;
  error?: string;
  resultSummary?: string;
  /** What the child has asked, oldest first. */
  blockedEvents: DelegationBlockedEvent[];
  /** Resolves when the record is no longer "running". A child that is continued gets a new one. */
  completion: PromiseWithResolvers<void>;
}
