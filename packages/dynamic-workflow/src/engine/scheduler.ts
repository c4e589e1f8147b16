// Decides who answers an ask: the journal, an import cache or the subagent. Each actor works on one ask at a time, first
// in, first out, and all of them together stay under the run's cap.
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
  /** As the script gave it. */
  name?: string;
  persona: ActorPersona;
  imported?: ImportedActorState;
  /** The sequence numbers below it are kept for the asks of the journal. */
  recordedCount: number;
  nextAdmitSeq: number;
  pendingRecorded: Map<number, Admission>;
  pendingLive: Admission[];
  liveQueue: LiveAsk[];
  current?: LiveAsk;
  /** A failure is kept too, and not tried again. */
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
  /** In the order of their creation, which is the order in which they are offered a free slot. */
  readonly #actors = new Map<string, ScheduledActor>();
  /** The asks that a subagent answers, until they have settled. */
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

  /** On resume, before any actor is registered. */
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

  /** Throws when the journal knows the instance with other instructions. */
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

  /** Also those that come after the answer reach the journal. */
  noteStats(instance: InstanceRef, reported: AskStats): void {
    const { journal, runId } = this.#state;
    const key = refToString(instance);
    // What the earlier part of the transcript did is not known.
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

  /** No node is written: these asks stay "running", and a resumed run takes them up again. */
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

  /** The asks of the journal go by their recorded numbers, whatever order they come in now; new ones follow them. */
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
    // One that was failed while it waited must not take a slot that nobody gives back.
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

  /** What is said of an ask that is not live, or no longer, is ignored. */
  #judge(instance: InstanceRef, judge: (ask: LiveAsk) => AskOutcome | undefined): void {
    const key = refToString(instance);
    const ask = this.#live.get(key);
    const outcome = ask && judge(ask);
    // The driver may have settled it while it heard the verdict.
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
