// A run with a revised script can use the results of an earlier run. As long as an actor gets the same asks in the same
// order, the earlier answers are returned. From the first difference on, the actor continues the earlier conversation.
import { present } from "./errors.ts";
import { canonicalJson } from "./input-hash.ts";
import type { ActorPersona, AskStats, SessionSeed } from "./types.ts";

export interface ImportedCache {
  /** The earlier actors by name. */
  actors: ReadonlyMap<string, ImportedActorCandidate>;
  /** The earlier world reads by the hash of their input, in the order in which they happened. */
  world: ReadonlyMap<string, readonly { result: unknown }[]>;
}

export interface ImportedAsk {
  inputHash: string;
  result: unknown;
  /** The number of messages in the earlier transcript after this ask. */
  messageBoundary: number;
  stats?: AskStats;
}

export interface ImportedActorCandidate {
  persona: ActorPersona;
  entries: readonly ImportedAsk[];
  /** The ask that wasn't finished when the earlier run ended. */
  inFlight?: Pick<ImportedAsk, "inputHash" | "messageBoundary">;
  transcriptSourceSessionId: string;
  resolvedModel?: string;
}

/** Finds the earlier actor that had the same name and instructions. Its model may have been another one. */
export function matchImportedActor(
  cache: ImportedCache | undefined,
  persona: ActorPersona,
): ImportedActorState | undefined {
  const candidate = persona.name ? cache?.actors.get(persona.name) : undefined;
  const isSame = candidate && personaIdentity(candidate.persona) === personaIdentity(persona);
  return isSame ? new ImportedActorState(candidate) : undefined;
}

const personaIdentity = (persona: ActorPersona) => canonicalJson({ ...persona, model: undefined });

export class ImportedActorState {
  readonly #candidate: ImportedActorCandidate;
  #consumed = 0;
  #hasDiverged = false;
  #carriedSeq?: number;

  constructor(candidate: ImportedActorCandidate) {
    this.#candidate = candidate;
  }

  take(seq: number, hash: string): ImportedAsk | undefined {
    return this.#consume(seq, hash, { mayCarry: true });
  }

  /**
   * Used once the workspace may have changed. Only returns answers for which the earlier actor didn't look at the
   * workspace.
   */
  takeIfPure(seq: number, hash: string): ImportedAsk | undefined {
    if (this.#candidate.entries[seq]?.stats?.worldToolCalls !== 0) this.#hasDiverged = true;
    return this.#consume(seq, hash, { mayCarry: false });
  }

  /** Repeats what an earlier start of this run did with a recorded ask, so that the state is the same again. */
  reconcileRecorded(seq: number, recordedHash: string, wasLive: boolean, queuedBeforeClose: boolean): void {
    if (this.#hasDiverged) return;
    if (wasLive) this.#diverge(seq, recordedHash, queuedBeforeClose);
    else this.#consume(seq, recordedHash, { mayCarry: false });
  }

  sourceSessionAt(seq: number): string | undefined {
    return !this.#hasDiverged && seq < this.#consumed ? this.#candidate.transcriptSourceSessionId : undefined;
  }

  /** Whether this ask continues the one that the earlier run didn't finish. */
  carriedAt(seq: number): boolean {
    return this.#carriedSeq === seq;
  }

  seed(): SessionSeed | undefined {
    const { entries, inFlight, transcriptSourceSessionId: sourceSessionId, resolvedModel } = this.#candidate;
    const last = this.#carriedSeq === undefined ? entries[this.#consumed - 1] : inFlight;
    return last && present({ sourceSessionId, messageCount: last.messageBoundary, resolvedModel });
  }

  #consume(seq: number, hash: string, { mayCarry }: { mayCarry: boolean }): ImportedAsk | undefined {
    if (this.#hasDiverged) return undefined;
    const entry = this.#candidate.entries[seq];
    if (entry?.inputHash !== hash) {
      this.#diverge(seq, hash, mayCarry);
      return undefined;
    }
    this.#consumed = Math.max(this.#consumed, seq + 1);
    return entry;
  }

  #diverge(seq: number, hash: string, mayCarry: boolean): void {
    const { entries, inFlight } = this.#candidate;
    if (mayCarry && inFlight?.inputHash === hash && seq === entries.length && seq === this.#consumed) {
      this.#carriedSeq = seq;
    }
    this.#hasDiverged = true;
  }
}

/** If the same thing is read several times, returns the earlier results one after another. */
export class ImportedWorldQueue {
  readonly #world?: ImportedCache["world"];
  readonly #cursors = new Map<string, number>();

  constructor(world: ImportedCache["world"] | undefined) {
    this.#world = world;
  }

  take(hash: string): { result: unknown } | undefined {
    const cursor = this.#cursors.get(hash) ?? 0;
    const entry = this.#world?.get(hash)?.[cursor];
    if (entry) this.#cursors.set(hash, cursor + 1);
    return entry;
  }
}
