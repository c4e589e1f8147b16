// The tasks that agents have given to child sessions. These records last as long as the program runs; what must last
// longer is in the records of the sessions.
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

/** Those of this launch, of all parents. */
export class LiveDelegations {
  /** By their id, in the order in which they were started. */
  readonly records = new Map<string, DelegationRecord>();
  /** Called as soon as a child asks something. */
  readonly questionListeners = new Set<(record: DelegationRecord) => void>();

  countRunning(parentSessionId: string): number {
    const isCounted = (record: DelegationRecord) =>
      record.parentSessionId === parentSessionId && record.status === "running";
    return [...this.records.values()].filter(isCounted).length;
  }

  /** Removes the records that ended first, if there are too many. Running ones always stay. */
  pruneFinished(): void {
    const finished = [...this.records.values()]
      .filter(({ status }) => status !== "running")
      .sort((one, other) => (one.completedAt ?? 0) - (other.completedAt ?? 0));
    const surplus = Math.max(0, finished.length - MAX_RETAINED_FINISHED_DELEGATIONS);
    for (const { delegationId } of finished.slice(0, surplus)) this.records.delete(delegationId);
  }
}
