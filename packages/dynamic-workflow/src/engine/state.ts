// What all operations of one start of a run share: the numbers of instances, the phases, how events are recorded, and
// whether the run has ended.
import type { ArtifactOp } from "../facade/registry.ts";
import { present, WorkflowError } from "./errors.ts";
import type { WorkflowEvent } from "./events.ts";
import { type ImportedCache, ImportedWorldQueue } from "./import-cache.ts";
import { hashMismatch } from "./input-hash.ts";
import type { JournalStore, NodeRecord, RunEnding } from "./journal.ts";
import { ReplaySettleOrder } from "./replay.ts";
import { type InstanceRef, type RunSettlement, refToString, type WorkflowDriver } from "./types.ts";

export interface ArtifactState {
  kind: ArtifactOp;
  /** The spec of a chart, a table or the like, as canonical JSON. */
  spec?: string;
  versions: number;
  primary?: true;
}

export interface StateNeeds {
  runId: string;
  driver: WorkflowDriver;
  importedCache?: ImportedCache;
  sitePhases?: ReadonlyMap<string, string>;
  /** Ends everything for which the script still waits. */
  abortInFlight(error: WorkflowError, emitCancelled: boolean): void;
}

export class EngineState {
  readonly runId: string;
  readonly driver: WorkflowDriver;
  readonly journal: JournalStore;
  readonly importedCache?: ImportedCache;
  readonly importedWorld: ImportedWorldQueue;
  readonly artifacts = new Map<string, ArtifactState>();
  reportTally = { count: 0, bytes: 0 };
  importClosed = false;
  settleOrder = ReplaySettleOrder.empty();
  sitePhases: ReadonlyMap<string, string>;
  currentPhase?: string;

  readonly #abortInFlight: StateNeeds["abortInFlight"];
  readonly #ordinals = new Map<string, number>();
  readonly #instancePhases = new Map<string, string>();
  readonly #settled = Promise.withResolvers<RunSettlement>();
  #settlement?: RunSettlement;

  constructor({ runId, driver, importedCache, sitePhases, abortInFlight }: StateNeeds) {
    this.runId = runId;
    this.driver = driver;
    this.journal = driver.journal;
    this.importedCache = importedCache;
    this.importedWorld = new ImportedWorldQueue(importedCache?.world);
    this.sitePhases = sitePhases ?? new Map();
    this.#abortInFlight = abortInFlight;
  }

  get settled(): Promise<RunSettlement> {
    return this.#settled.promise;
  }

  isRunSettled(): boolean {
    return this.#settlement !== undefined;
  }

  isInterrupted(): boolean {
    return this.#settlement?.status === "stopped" && this.#settlement.reason === "interrupted";
  }

  /** Returns the error for calls after the run has ended. */
  runError(message = "Run already settled."): WorkflowError {
    return this.#settlement?.status === "errored" ? this.#settlement.error : new WorkflowError("Cancelled", message);
  }

  /** Gives the next execution of this site its number, and remembers the phase in which it began. */
  nextInstance(siteId: string): InstanceRef {
    const instance = { siteId, ordinal: (this.#ordinals.get(siteId) ?? 0) + 1 };
    this.#ordinals.set(siteId, instance.ordinal);
    const phase = this.sitePhases.get(siteId) ?? this.currentPhase;
    if (phase !== undefined) this.#instancePhases.set(refToString(instance), phase);
    return instance;
  }

  phaseOf(instanceKey: string): string | undefined {
    return this.#instancePhases.get(instanceKey);
  }

  /**
   * Returns what an earlier start has recorded for the instance. If the input was different, the run fails, and the
   * error is thrown.
   */
  recordedNode(instance: InstanceRef, hash: string, withResult = true): NodeRecord | undefined {
    const node = this.journal.getNode(this.runId, instance.siteId, instance.ordinal, { withResult });
    if (node && node.inputHash !== hash) throw this.failRun(hashMismatch(instance, node.inputHash, hash));
    return node;
  }

  readonly holdForReplay = (instance: InstanceRef, release: () => void): void =>
    this.settleOrder.hold(instance, release);

  record(event: WorkflowEvent): void {
    const stamped = present({ ...event, ...this.#birthPhases(event) });
    this.journal.appendEvent(this.runId, stamped);
    this.driver.emit(stamped);
  }

  failRun(error: WorkflowError): WorkflowError {
    this.settle({ status: "errored", error });
    return error;
  }

  /** Ends the run. Only the first call has an effect. */
  settle(settlement: RunSettlement): void {
    if (this.#settlement) return;
    const { status } = settlement;
    this.#settlement = settlement;
    this.settleOrder.open();
    const reason = status === "completed" ? "Run completed; in-flight subagent tasks were abandoned." : "Run stopped.";
    this.#abortInFlight(this.runError(reason), status !== "errored");

    const ending = endingOf(settlement);
    const { stopReason, supersededBy, failure: error } = ending;
    this.journal.updateRunStatus(this.runId, status, ending);
    this.record({ type: "run-settled", status, stopReason, supersededBy, error });
    this.driver.dispose?.();
    this.#settled.resolve(present(settlement));
  }

  #birthPhases(event: WorkflowEvent): { phaseName?: string; actorPhaseName?: string } {
    const of = (instance: InstanceRef) => this.phaseOf(refToString(instance));
    switch (event.type) {
      case "actor-created":
        return { phaseName: of(event.actor) };
      case "node-queued":
      case "hole-reached":
        return { phaseName: of(event.instance) };
      case "node-dispatched":
        return event.actor ? { phaseName: of(event.instance), actorPhaseName: of(event.actor) } : {};
      case "node-settled":
        return event.cached ? { phaseName: of(event.instance) } : {};
      default:
        return {};
    }
  }
}

function endingOf(settlement: RunSettlement): RunEnding {
  if (settlement.status === "completed") return { result: settlement.artifact };
  const failure = settlement.error?.toJSON();
  if (settlement.status === "errored") return { failure };
  return present({ stopReason: settlement.reason, supersededBy: settlement.supersededBy, failure });
}

/** For operations for which the script doesn't wait. It couldn't catch their errors, so the run fails instead. */
export function failRunOnRefusal(state: EngineState, operation: () => void): void {
  if (state.isRunSettled()) return;
  try {
    operation();
  } catch (error) {
    if (!(error instanceof WorkflowError)) throw error;
    state.failRun(error);
  }
}
