// The tasks that agents have handed to sessions of their own, as long as the program runs. What outlives it stands in the
// records of those sessions.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { DelegationStatus } from "@velmora/shared/types/agent-session.ts";
import type { DelegationBlockedEvent } from "@velmora/shared/types/agent-stream.ts";
import type { ReasoningLevel } from "@velmora/shared/types/model-channel.ts";

/** Started ones included that a call is about to add. */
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
  /** Follows the title of the child session. */
  title: string;
  role: DelegationRole;
  /** The beginning of the task. */
  goal: string;
  permissionMode: VelmoraPermissionMode;
  status: DelegationStatus;
  startedAt: number;
  /** Absent while it runs. */
  completedAt?: number;
  error?: string;
  resultSummary?: string;
  /** What the child has stopped to ask, oldest first. They go with the record. */
  blockedEvents: DelegationBlockedEvent[];
  /** Fires when the record leaves "running". One that is set running again gets a new signal. */
  completion: DelegationCompletion;
}

export interface DelegationCompletion {
  promise: Promise<void>;
  resolve(): void;
}

export function createDelegationCompletion(): DelegationCompletion {
  const { promise, resolve } = Promise.withResolvers<void>();
  return { promise, resolve };
}

/** Hear at once when a child has stopped to ask something. */
export const questionListeners = new Set<(record: DelegationRecord) => void>();

/** By their id, in the order in which they were started. */
export const delegations = new Map<string, DelegationRecord>();

export function getRunningDelegationCount(parentSessionId: string): number {
  const isCounted = (record: DelegationRecord) =>
    record.parentSessionId === parentSessionId && record.status === "running";
  return [...delegations.values()].filter(isCounted).length;
}

/** Forgets the ones that ended first. Running ones always stay. */
export function pruneFinishedDelegations(): void {
  const finished = [...delegations.values()]
    .filter(({ status }) => status !== "running")
    .sort((one, other) => (one.completedAt ?? 0) - (other.completedAt ?? 0));
  const surplus = Math.max(0, finished.length - MAX_RETAINED_FINISHED_DELEGATIONS);
  for (const { delegationId } of finished.slice(0, surplus)) delegations.delete(delegationId);
}
