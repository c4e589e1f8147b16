// What the engine and its host know of each other. The engine has no files, processes or network of its own.
import type { ArtifactContentOp, ArtifactOp, WorldReadOp } from "../facade/registry.ts";
import type { JsonSchema, Violation } from "../schema/types.ts";
import type { WorkflowError } from "./errors.ts";
import type { WorkflowEvent } from "./events.ts";
import type { JournalStore } from "./journal.ts";

/** One execution of a site of the script. Ordinals count from 1, for each site, anew whenever the script is started. */
export interface InstanceRef {
  siteId: string;
  ordinal: number;
}

export function refToString({ siteId, ordinal }: InstanceRef): string {
  return `${siteId}@${ordinal}`;
}

export interface RunCaps {
  /** Asks in flight, over all actors. */
  maxConcurrency: number;
}

export interface ActorPersona {
  /** The actor's identity within the run. */
  name?: string;
  system?: string;
  model?: string;
}

export interface ActorSession {
  id: string;
}

/** The new session begins with the first messages of an earlier one. */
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
  /** Each event once, in order, after it is in the journal. */
  emit(event: WorkflowEvent): void;
  /** Creates the actor's session, or finds it again. A failure fails every ask of the actor. */
  createActorSession(actor: InstanceRef, persona: ActorPersona, seed?: SessionSeed): Promise<ActorSession>;
  /** The outcome comes back through the `EngineSink`. */
  startAsk(session: ActorSession, instance: InstanceRef, message: AskMessage): void;
  respondToSubmit(instance: InstanceRef, verdict: SubmitVerdict): void;
  cancelAsk(instance: InstanceRef): void;
  executeWorldRead?(op: WorldReadOp, args: unknown[]): Promise<unknown>;
  executeArtifactPublish?(request: ArtifactPublishRequest): Promise<ArtifactRecord>;
  /** Once, after the run has settled. */
  dispose?(): void;
}

/** Goes into an event as it is. */
export type Observation = Record<string, unknown>;

/** What a driver tells the engine. Any of it may come late, also after the run has settled. */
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
  /** Resolves when the script has all recorded answers back. A new one before that could send it another way. */
  replayed(): Promise<void>;
  /** Whether the run has been stopped in a way from which it is meant to go on. */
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
