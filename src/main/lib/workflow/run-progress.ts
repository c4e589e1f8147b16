// Reads from the journal what a run's card shows. Each call only reads the events since the last one.
import {
  type ActorRecord,
  actorKeyOf,
  type JournalStore,
  type NodeRecord,
  type RunRecord,
} from "@velmora/dynamic-workflow/engine/journal.ts";
import { type InstanceRef, refToString } from "@velmora/dynamic-workflow/engine/types.ts";
import { cutText } from "@velmora/shared/utils/cut-text.ts";

const SUMMARY_LENGTH = 200;

interface LatestAsk {
  key: string;
  status: NodeRecord["status"];
  summary?: string;
}

export interface JournalFacts {
  /** Absent until the engine has started. */
  record?: RunRecord;
  phase?: string;
  phases: string[];
  completedSteps: number;
  actors: { actor: ActorRecord; latest?: LatestAsk }[];
  /** When something has last happened. */
  lastAt?: number;
}

export class RunProgress {
  readonly #journal: JournalStore;
  readonly #runId: string;
  readonly #seenAsks = new Set<string>();
  readonly #completedAsks = new Set<string>();
  /** The latest request to each actor. */
  readonly #latestAsks = new Map<string, LatestAsk>();
  #afterSequence = -1;
  #phase?: string;
  #phases: string[] = [];
  #lastAt?: number;

  constructor(journal: JournalStore, runId: string) {
    this.#journal = journal;
    this.#runId = runId;
  }

  read(): JournalFacts {
    const query = { types: "all", afterSequence: this.#afterSequence, reportItems: { limit: 0 } } as const;
    for (const { event, sequence, timeCreated } of this.#journal.listEvents(this.#runId, query)) {
      this.#afterSequence = sequence;
      this.#lastAt = timeCreated;
      if (event.type === "run-launched") this.#phases = event.phaseNames ?? [];
      else if (event.type === "phase-entered") this.#phase = event.name;
      else if (event.type === "node-queued" || event.type === "node-settled") this.#noteAsk(event.instance);
    }
    const actors = this.#journal.listActors(this.#runId, { withPersona: true });
    return {
      record: this.#journal.getRun(this.#runId),
      phase: this.#phase,
      phases: this.#phases,
      completedSteps: this.#completedAsks.size,
      actors: actors.map((actor) => ({ actor, latest: this.#latestAsks.get(refToString(actor)) })),
      lastAt: this.#lastAt,
    };
  }

  #noteAsk({ siteId, ordinal }: InstanceRef): void {
    const node = this.#journal.getNode(this.#runId, siteId, ordinal);
    const actorId = node && actorKeyOf(node);
    if (!actorId) return;
    const key = refToString(node);
    // When a run is resumed, the engine reports earlier requests again. They must not replace the latest one.
    if (!this.#seenAsks.has(key) || this.#latestAsks.get(actorId)?.key === key) {
      // What a failed step has said last is mostly why it has failed.
      const summary = node.status === "failed" ? node.error?.finalText : JSON.stringify(node.result);
      this.#latestAsks.set(actorId, { key, status: node.status, summary: summary ? shorten(summary) : undefined });
    }
    this.#seenAsks.add(key);
    if (node.status === "completed") this.#completedAsks.add(key);
  }
}

/** Says so if there is more: the agent must not take the beginning for the whole. */
function shorten(text: string): string {
  return cutText(text, SUMMARY_LENGTH, `…（未完，共 ${text.length} 字）`);
}
