// Decides where the answer to an ask comes from: the journal, an earlier run or a subagent. Each actor works on its
// asks one after another, and the run limits how many actors work at the same time.
import { cutText } from "@velmora/shared/utils/cut-text.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { AskSpec } from "../schema/types.ts";
import { present, WorkflowError } from "./errors.ts";
import type { ImportedActorState } from "./import-cache.ts";
import type { ImportClosure } from "./import-closure.ts";
import { inputHash } from "./input-hash.ts";
import { actorKeyOf, type NodeRecord } from "./journal.ts";
import type { EngineState } from "./state.ts";
import {
  type AskOutcome,
  handleSubmitAttempted,
  handleTurnEnded,
  type JudgedAsk,
  NUDGE_ATTEMPTS,
  REPAIR_ATTEMPTS,
} from "./submission.ts";
import {
  type ActorPersona,
  type ActorSession,
  type AskStats,
  type InstanceRef,
  type RunCaps,
  refToString,
  type Validator,
} from "./types.ts";

const HEAD_LENGTH = 240;
const CAUSE_LENGTH = 300;

interface ScheduledActor {
  ref: InstanceRef;
  /** The name that the script has given. */
  name?: string;
  persona: ActorPersona;
  imported?: ImportedActorState;
  /** How many asks of this actor are in the journal. New ones get the numbers after these. */
  recordedCount: number;
  nextAdmitSeq: number;
  pendingRecorded: Map<number, Admission>;
  pendingLive: Admission[];
  liveQueue: LiveAsk[];
  current?: LiveAsk;
  /** If the session couldn't be created, this stays rejected, so that there is no second attempt. */
  session?: Promise<ActorSession>;
}

type Admission = (actorSeq: number) => void;

interface Ask {
  instance: InstanceRef;
  actor: ScheduledActor;
  actorSeq: number;
  instructions: string;
  hash: string;
  spec: AskSpec;
  deferred: PromiseWithResolvers<unknown>;
}

interface LiveAsk extends Ask, JudgedAsk {
  dispatched: boolean;
  lastStats?: AskStats;
}

export class AskScheduler {
  readonly #state: EngineState;
  readonly #validate: Validator;
  readonly #caps: () => RunCaps;
  /** In the order in which they were created. If there is room for another ask, the first ones get it first. */
  readonly #actors = new Map<string, ScheduledActor>();
  /** The asks that subagents have to answer, until they are finished. */
  readonly #live = new Map<string, LiveAsk>();
  readonly #overPriorTranscript = new Set<string>();
  readonly #recordedCounts = new Map<string, number>();
  #closure?: ImportClosure;
  #activeAsks = 0;

  constructor(state: EngineState, validate: Validator, caps: () => RunCaps) {
    this.#state = state;
    this.#validate = validate;
    this.#caps = caps;
  }

  /** Counts the recorded asks of each actor. Called on resume, before any actor is registered. */
  seedRecordedAsks(rows: readonly NodeRecord[], closure?: ImportClosure): void {
    this.#closure = closure;
    for (const row of rows) {
      const actorId = row.kind === "ask" && actorKeyOf(row);
      if (actorId) this.#recordedCounts.set(actorId, (this.#recordedCounts.get(actorId) ?? 0) + 1);
    }
  }

  hasActor(id: string): boolean {
    return this.#actors.has(id);
  }

  registerActor(identity: Pick<ScheduledActor, "ref" | "name" | "persona" | "imported">): void {
    const id = refToString(identity.ref);
    const actor: ScheduledActor = {
      ...identity,
      recordedCount: this.#recordedCounts.get(id) ?? 0,
      nextAdmitSeq: 0,
      pendingRecorded: new Map(),
      pendingLive: [],
      liveQueue: [],
    };
    this.#actors.set(id, actor);
    this.#writeActor(actor);
  }

  /** Returns the answer. Throws if the journal has the same instance with other instructions. */
  admitAsk(siteId: string, actorId: string, instructions: string, spec: AskSpec): Promise<unknown> {
    const actor = this.#actors.get(actorId)!;
    const instance = this.#state.nextInstance(siteId);
    const hash = inputHash(instructions);
    const recorded = this.#state.recordedNode(instance, hash);
    const ask = { instance, actor, instructions, hash, spec, deferred: Promise.withResolvers<unknown>() };
    if (recorded) {
      actor.pendingRecorded.set(recorded.actorSeq ?? 0, (actorSeq) =>
        this.#admitRecorded({ ...ask, actorSeq }, recorded),
      );
    } else {
      actor.pendingLive.push((actorSeq) => this.#admitNew({ ...ask, actorSeq }));
    }
    this.#drainAdmission(actor);
    if (!recorded) this.pumpAll();
    return ask.deferred.promise;
  }

  submitAttempted(instance: InstanceRef, payload: unknown): void {
    this.#judge(instance, (ask) => handleSubmitAttempted(this.#state, this.#validate, ask, payload));
  }

  turnEnded(instance: InstanceRef, finalText: string): void {
    this.#judge(instance, (ask) => handleTurnEnded(this.#state, ask, finalText));
  }

  failed(instance: InstanceRef, error: WorkflowError): void {
    this.#judge(instance, () => ({ error }));
  }

  /** Stores the statistics of an ask, even if they arrive after its answer. */
  noteStats(instance: InstanceRef, reported: AskStats): void {
    const { journal, runId } = this.#state;
    const key = refToString(instance);
    // It isn't known what tools did in the earlier part of the transcript.
    const stats = this.#overPriorTranscript.has(key) ? present({ ...reported, worldToolCalls: undefined }) : reported;
    const ask = this.#live.get(key);
    const node = ask ? undefined : journal.getNode(runId, instance.siteId, instance.ordinal);
    if (ask) ask.lastStats = stats;
    if (node) journal.putNode({ ...node, stats });
  }

  isLive(instance: InstanceRef): boolean {
    return this.#live.has(refToString(instance));
  }

  liveActorName(instance: InstanceRef): string | undefined {
    return this.#live.get(refToString(instance))?.actor.persona.name;
  }

  /** Ends all open asks. Their records stay "running", so that a resumed run continues them. */
  abortInFlight(error: WorkflowError, emitCancelled: boolean): void {
    const asks = [...this.#live.values()];
    this.#live.clear();
    this.#activeAsks = 0;
    for (const { instance, dispatched, deferred } of asks) {
      if (dispatched) this.#state.driver.cancelAsk(instance);
      if (emitCancelled) this.#state.record({ type: "node-settled", instance, outcome: "cancelled" });
      deferred.reject(error);
    }
  }

  pumpAll(): void {
    for (const actor of this.#actors.values()) this.#pumpActor(actor);
  }

  /**
   * Recorded asks come first, in the order of their numbers, even if the script makes them in another order now. New
   * ones follow.
   */
  #drainAdmission(actor: ScheduledActor): void {
    for (;;) {
      const seq = actor.nextAdmitSeq;
      const admit = actor.pendingRecorded.get(seq) ?? (seq >= actor.recordedCount && actor.pendingLive.shift());
      if (!admit) break;
      actor.pendingRecorded.delete(seq);
      actor.nextAdmitSeq++;
      admit(seq);
    }
    this.#pumpActor(actor);
  }

  #admitRecorded(ask: Ask, node: NodeRecord): void {
    const key = refToString(ask.instance);
    const { live, queuedBeforeClose } = this.#closure ?? {};
    ask.actor.imported?.reconcileRecorded(ask.actorSeq, ask.hash, !!live?.has(key), !!queuedBeforeClose?.has(key));
    if (node.status === "running") this.#admitLive(ask, true);
    else this.#state.holdForReplay(ask.instance, this.#cachedRelease(ask, node));
  }

  #admitNew(ask: Ask): void {
    const { actor, actorSeq, hash } = ask;
    const { imported } = actor;
    const entry = this.#state.importClosed ? imported?.takeIfPure(actorSeq, hash) : imported?.take(actorSeq, hash);
    if (!entry) {
      this.#admitLive(ask, imported?.carriedAt(actorSeq) ?? false);
      return;
    }
    const { result, messageBoundary, stats } = entry;
    this.#writeNode(ask, { status: "completed", result, messageBoundary, stats });
    this.#cachedRelease(ask, { result })();
  }

  #cachedRelease(ask: Ask, { result, error }: Pick<NodeRecord, "result" | "error">): () => void {
    const facts = { ...factsOf(ask), sourceSessionId: ask.actor.imported?.sourceSessionAt(ask.actorSeq) };
    return () => {
      this.#state.record({ type: "node-settled", ...facts, outcome: error ? "failed" : "ok", cached: true, error });
      if (error) ask.deferred.reject(WorkflowError.fromJSON(error));
      else ask.deferred.resolve(result);
    };
  }

  #admitLive(admitted: Ask, isOverPriorTranscript: boolean): void {
    const key = refToString(admitted.instance);
    const ask = { ...admitted, repairsRemaining: REPAIR_ATTEMPTS, nudgesRemaining: NUDGE_ATTEMPTS, dispatched: false };
    if (isOverPriorTranscript) this.#overPriorTranscript.add(key);
    this.#live.set(key, ask);
    this.#writeNode(ask, { status: "running" });
    ask.actor.liveQueue.push(ask);
    this.#state.record({ type: "node-queued", ...factsOf(ask) });
  }

  #pumpActor(actor: ScheduledActor): void {
    if (this.#state.isRunSettled() || actor.current || this.#activeAsks >= this.#caps().maxConcurrency) return;
    let ask = actor.liveQueue.shift();
    // Skips asks that have failed while they waited. They would never end, and so block the place of another one.
    while (ask && !this.isLive(ask.instance)) ask = actor.liveQueue.shift();
    if (!ask) return;
    const { instance } = ask;
    actor.current = ask;
    this.#activeAsks++;
    this.#dispatch(ask).catch((cause) => this.failed(instance, WorkflowError.from(cause, describeCause(cause))));
  }

  async #dispatch(ask: LiveAsk): Promise<void> {
    const { instance, actor, instructions, spec } = ask;
    actor.session ??= this.#createSession(actor);
    const session = await actor.session;
    if (!this.isLive(instance)) return;
    const names = { actorName: actor.name, actorPersonaModel: actor.persona.model };
    this.#state.record({ type: "node-dispatched", ...factsOf(ask), actorSeq: undefined, ...names });
    ask.dispatched = true;
    this.#state.driver.startAsk(session, instance, { instructions, ...spec });
  }

  async #createSession(actor: ScheduledActor): Promise<ActorSession> {
    try {
      const session = await this.#state.driver.createActorSession(actor.ref, actor.persona, actor.imported?.seed());
      this.#writeActor(actor, session.id);
      return session;
    } catch (cause) {
      throw new WorkflowError("DriverError", `Failed to create the subagent session: ${describeCause(cause)}`, {
        cause,
      });
    }
  }

  /**
   * Lets `judge` decide whether the ask is finished, and stores the outcome. Does nothing if the ask has already ended.
   */
  #judge(instance: InstanceRef, judge: (ask: LiveAsk) => AskOutcome | undefined): void {
    const key = refToString(instance);
    const ask = this.#live.get(key);
    const outcome = ask && judge(ask);
    // The driver may have ended the ask while it was told the decision.
    if (!outcome || !this.#live.delete(key)) return;
    const stats = ask.lastStats;
    if ("error" in outcome) {
      const error = outcome.error.toJSON();
      this.#writeNode(ask, { status: "failed", error, stats });
      this.#state.record({ type: "node-settled", instance, outcome: "failed", error });
      ask.deferred.reject(outcome.error);
    } else {
      this.#writeNode(ask, { status: "completed", result: outcome.value, stats });
      this.#state.record({ type: "node-settled", instance, outcome: "ok" });
      ask.deferred.resolve(outcome.value);
    }
    if (ask.actor.current === ask) {
      ask.actor.current = undefined;
      this.#activeAsks--;
    }
    this.pumpAll();
  }

  #writeActor({ ref, name, persona }: ScheduledActor, newSessionId?: string): void {
    const { journal, runId } = this.#state;
    const { sessionId, resolvedModel } = journal.getActor(runId, ref.siteId, ref.ordinal) ?? {};
    journal.putActor({ runId, ...ref, name, persona, sessionId: newSessionId ?? sessionId, resolvedModel });
  }

  #writeNode({ instance, actor, actorSeq, hash }: Ask, fields: Partial<NodeRecord> & Pick<NodeRecord, "status">): void {
    const { journal, runId } = this.#state;
    const { siteId: actorSiteId, ordinal: actorOrdinal } = actor.ref;
    journal.putNode({
      runId,
      ...instance,
      kind: "ask",
      actorSiteId,
      actorOrdinal,
      actorSeq,
      inputHash: hash,
      ...fields,
    });
  }
}

function factsOf({ instance, actor, actorSeq, instructions }: Ask) {
  const instructionsHead = instructions.trim().slice(0, HEAD_LENGTH) || undefined;
  return { instance, kind: "ask", actor: actor.ref, actorSeq, instructionsHead } as const;
}

function describeCause(cause: unknown): string {
  const text = errorMessage(cause, cause instanceof Error ? "" : undefined).trim() || "unknown error";
  return cutText(text, CAUSE_LENGTH);
}
