// What the engine and the program around it know about each other. The engine itself has no access to files, processes
// or the network.
import type { ArtifactContentOp, ArtifactOp, WorldReadOp } from "../facade/registry.ts";
import type { JsonSchema, Violation } from "../schema/types.ts";
import type { WorkflowError } from "./errors.ts";
import type { WorkflowEvent } from "./events.ts";
import type { JournalStore } from "./journal.ts";

/**
 * One execution of a site, which is a call in the script. The executions of each site are numbered from 1 on, and begin
 * again with 1 whenever the script is started.
 */
export interface InstanceRef {
  siteId: string;
  ordinal: number;
}

export function refToString({ siteId, ordinal }: InstanceRef): string {
  return `${siteId}@${ordinal}`;
}

export interface RunCaps {
  /** How many asks can run at the same time, for all actors together. */
  maxConcurrency: number;
}

export interface ActorPersona {
  /** Identifies the actor within the run. */
  name?: string;
  system?: string;
  model?: string;
}

export interface ActorSession {
  id: string;
}

/** Lets the new session begin with the first messages of an earlier one. */
export interface SessionSeed {
  sourceSessionId: string;
  messageCount: number;
  resolvedModel?: string;
}

export interface AskMessage {
  instructions: string;
  typed: boolean;
  schema?: JsonSchema;
}

export interface AskStats {
  tokens: number;
  worldToolCalls?: number;
  [figure: string]: unknown;
}

export type SubmitVerdict = { kind: "accept" } | { kind: "reject"; violations: Violation[] } | { kind: "nudge" };

export type Validator = (schema: JsonSchema, value: unknown) => Violation[];

export interface ArtifactRecord {
  id: string;
  kind: ArtifactOp;
  version: number;
  spec?: unknown;
  primary?: true;
  [detail: string]: unknown;
}

export interface ArtifactPublishRequest extends InstanceRef {
  runId: string;
  op: ArtifactContentOp;
  id: string;
  version: number;
  path?: string;
  content?: string;
  opts?: unknown;
}

export interface WorkflowDriver {
  journal: JournalStore;
  /** Called once for each event, in order, after the event was stored in the journal. */
  emit(event: WorkflowEvent): void;
  /** Creates the actor's session, or finds the existing one. If this fails, all asks of the actor fail. */
  createActorSession(actor: InstanceRef, persona: ActorPersona, seed?: SessionSeed): Promise<ActorSession>;
  /** Starts an ask. Its outcome is reported through the `EngineSink`. */
  startAsk(session: ActorSession, instance: InstanceRef, message: AskMessage): void;
  respondToSubmit(instance: InstanceRef, verdict: SubmitVerdict): void;
  cancelAsk(instance: InstanceRef): void;
  executeWorldRead?(op: WorldReadOp, args: unknown[]): Promise<unknown>;
  executeArtifactPublish?(request: ArtifactPublishRequest): Promise<ArtifactRecord>;
  /** Called once, after the run has ended. */
  dispose?(): void;
}

/** Details that are added to an event unchanged. */
export type Observation = Record<string, unknown>;

/** What a driver reports to the engine. All of this may arrive late, even after the run has ended. */
export interface EngineSink {
  askSubmitAttempted(instance: InstanceRef, payload: unknown): void;
  askTurnEnded(instance: InstanceRef, finalText: string): void;
  askProgress(instance: InstanceRef, progress: Observation): void;
  askStats(instance: InstanceRef, stats: AskStats): void;
  askFailed(instance: InstanceRef, error: WorkflowError): void;
  stopRun(error: WorkflowError): void;
  askWaiting(instance: InstanceRef, info: Observation): void;
  askExecuting(instance: InstanceRef): void;
  askMutating(instance: InstanceRef): void;
  concurrencyChanged(change: Observation): void;
  runStalled(info: Observation): void;
  /**
   * Resolves when the script has got all recorded answers. A new answer before that could change the path that it
   * takes.
   */
  replayed(): Promise<void>;
  /** Whether the run was interrupted in a way after which it should be continued. */
  isInterrupted(): boolean;
}

export type StopReason = "user" | "model" | "interrupted" | "superseded" | "provider";

export type RunSettlement =
  | { status: "completed"; artifact: unknown }
  | { status: "stopped"; reason: StopReason; supersededBy?: string; error?: WorkflowError }
  | { status: "errored"; error: WorkflowError };

export interface RunLaunch {
  inputId: string;
  phaseNames?: string[];
  subagentModel?: string;
  subagentPermissionMode?: string;
  modelBindings?: unknown;
  scriptPath?: string;
  phaseAlongside?: unknown;
  holes?: unknown;
}
