// The memory of a run. If its writing operations are repeated in the same order in an empty store, the content is the
// same.
import type { WorkflowErrorJson } from "./errors.ts";
import type { WorkflowEvent } from "./events.ts";
import type { ActorPersona, AskStats, InstanceRef, RunCaps, StopReason } from "./types.ts";

export type RunStatus = "pending" | "running" | "completed" | "errored" | "stopped";

/** The data with which a run is created. */
export interface RunOrigin {
  scriptText?: string;
  args?: Record<string, unknown>;
  name?: string;
  scriptHash?: string;
  parentSessionId?: string;
  cwd?: string;
  toolCallId?: string;
  resumedFrom?: string;
}

export interface RunEnding {
  result?: unknown;
  failure?: WorkflowErrorJson;
  stopReason?: StopReason;
  supersededBy?: string;
}

export interface RunRecord extends RunOrigin, RunEnding {
  runId: string;
  caps: RunCaps;
  spentTokens: number;
  status: RunStatus;
}

export interface ActorRecord extends InstanceRef {
  runId: string;
  /** The name that the script has given. The persona contains the name that is used. */
  name?: string;
  persona?: ActorPersona;
  sessionId?: string;
  resolvedModel?: string;
}

export const NODE_KINDS = ["ask", "world-read", "world-run", "report", "artifact"] as const;
export type NodeKind = (typeof NODE_KINDS)[number];
export const NON_REPORT_NODE_KINDS: readonly NodeKind[] = NODE_KINDS.filter((kind) => kind !== "report");

export interface NodeRecord extends InstanceRef {
  runId: string;
  kind: NodeKind;
  actorSiteId?: string;
  actorOrdinal?: number;
  /** The number of the ask among those of its actor, from 0. */
  actorSeq?: number;
  inputHash: string;
  /** The arguments of a world read, for people to read. */
  input?: { op: string; args: unknown[]; truncated?: true };
  /** If an ask is cancelled because the run ends, this stays "running". */
  status: "running" | "completed" | "failed";
  result?: unknown;
  error?: WorkflowErrorJson;
  stats?: AskStats;
  messageBoundary?: number;
  artifactId?: string;
}

export interface StoredEvent {
  sequence: number;
  event: WorkflowEvent;
  timeCreated: number;
}

export interface NodeQuery {
  kinds: "all" | readonly NodeKind[];
  limit?: number;
  /** Limits the size of all results together. The first node is always included, even if it is larger. */
  maxResultBytes?: number;
  withResult?: boolean;
}

export interface EventQuery {
  types: "all" | readonly WorkflowEvent["type"][];
  afterSequence?: number;
  limit?: number;
  /** How many of the run's reports are returned with their content. */
  reportItems: "all" | { limit: number };
}

export interface JournalStore {
  createRun(record: RunRecord): void;
  getRun(runId: string): RunRecord | undefined;
  updateRunStatus(runId: string, status: RunStatus, settlement?: RunEnding): void;
  updateRunUsage(runId: string, spentTokens: number): void;
  updateRunCaps(runId: string, caps: RunCaps): void;
  updateRunScript(runId: string, scriptText: string, scriptHash: string): void;
  putActor(record: ActorRecord): void;
  getActor(runId: string, siteId: string, ordinal: number): ActorRecord | undefined;
  listActors(runId: string, query?: { name?: string; withPersona?: boolean }): ActorRecord[];
  /** If a record is replaced, the new one has the same place in the lists. */
  putNode(record: NodeRecord): void;
  getNode(runId: string, siteId: string, ordinal: number, query?: { withResult?: boolean }): NodeRecord | undefined;
  listNodes(runId: string, query: NodeQuery): NodeRecord[];
  countNodes(runId: string, kind: NodeKind): number;
  sumResultBytes(runId: string, kind: NodeKind): number;
  appendEvent(runId: string, event: WorkflowEvent): StoredEvent;
  listEvents(runId: string, query: EventQuery): StoredEvent[];
}

export const WRITE_OPERATIONS = [
  "createRun",
  "updateRunStatus",
  "updateRunUsage",
  "updateRunCaps",
  "updateRunScript",
  "putActor",
  "putNode",
  "appendEvent",
] as const satisfies (keyof JournalStore)[];

/** Returns the id of the actor that got the ask. */
export function actorKeyOf({ actorSiteId, actorOrdinal }: NodeRecord): string | undefined {
  return actorSiteId === undefined || actorOrdinal === undefined ? undefined : `${actorSiteId}@${actorOrdinal}`;
}
