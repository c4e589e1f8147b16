// A resumed script gets its recorded answers in the same order as the first time, so that it takes the same path.
import { isArtifactPresetOp } from "../facade/registry.ts";
import type { JournalStore, NodeRecord } from "./journal.ts";
import { type ArtifactRecord, type InstanceRef, refToString } from "./types.ts";

const REPLAY_WORK_KINDS = ["ask", "world-read", "world-run"] as const;
const SETTLE_EVENT_TYPES = ["node-settled", "artifact-published", "artifact-failed"] as const;

type Release = () => void;

export class ReplaySettleOrder {
  readonly #order: readonly string[];
  readonly #places: ReadonlyMap<string, number>;
  readonly #parked = new Map<string, Release>();
  readonly #replayed = Promise.withResolvers<void>();
  #due: Release[] = [];
  #cursor = 0;
  #isOpen = false;

  constructor(order: readonly string[]) {
    this.#order = order;
    this.#places = new Map(order.map((key, place) => [key, place]));
    if (order.length === 0) this.#replayed.resolve();
  }

  static empty(): ReplaySettleOrder {
    return new ReplaySettleOrder([]);
  }

  recorded(): readonly string[] {
    return this.#order;
  }

  /** Resolves when all recorded answers have been returned. */
  replayed(): Promise<void> {
    return this.#replayed.promise;
  }

  /**
   * Calls `release` when all answers before this one have been returned, in a later microtask. If the instance isn't in
   * the recorded order, `release` is called at once.
   */
  hold(instance: InstanceRef, release: Release): void {
    const key = refToString(instance);
    if (this.#isOpen || (this.#places.get(key) ?? -1) < this.#cursor) {
      release();
      return;
    }
    this.#parked.set(key, release);
    for (let next = this.#unpark(); next; next = this.#unpark()) {
      this.#cursor++;
      if (this.#due.push(next) === 1) queueMicrotask(() => this.#flush());
    }
  }

  /** Returns all answers that still wait, and lets later ones pass at once. */
  open(): void {
    if (this.#isOpen) return;
    this.#isOpen = true;
    this.#flush();
    for (; this.#cursor < this.#order.length; this.#cursor++) this.#unpark()?.();
    this.#replayed.resolve();
  }

  /** Returns the next release in the recorded order, if it is already waiting. */
  #unpark(): Release | undefined {
    const key = this.#order[this.#cursor];
    if (key === undefined) return undefined;
    const release = this.#parked.get(key);
    this.#parked.delete(key);
    return release;
  }

  #flush(): void {
    const due = this.#due;
    this.#due = [];
    for (const release of due) release();
    if (this.#cursor === this.#order.length) this.#replayed.resolve();
  }
}

export function heldResolution<Value>(
  hold: (instance: InstanceRef, release: Release) => void,
  instance: InstanceRef,
  produce: () => Value,
): Promise<Value> {
  return new Promise((resolve, reject) =>
    hold(instance, () => {
      try {
        resolve(produce());
      } catch (error) {
        reject(error);
      }
    }),
  );
}

export function readReplayRows(journal: JournalStore, runId: string): { work: NodeRecord[]; artifacts: NodeRecord[] } {
  return {
    work: journal.listNodes(runId, { kinds: REPLAY_WORK_KINDS }),
    artifacts: journal.listNodes(runId, { kinds: ["artifact"], withResult: true }),
  };
}

/**
 * Reads from the journal in which order the script got its answers. A cancelled step gave no answer, so its place is
 * that of the answer after a resume.
 */
export function recoverSettleOrder(
  journal: JournalStore,
  runId: string,
  nodes = Object.values(readReplayRows(journal, runId)).flat(),
): ReplaySettleOrder {
  const settled = new Set(nodes.filter((node) => node.status !== "running" && claimsOnReplay(node)).map(refToString));
  const order: string[] = [];
  for (const { event } of journal.listEvents(runId, { types: SETTLE_EVENT_TYPES, reportItems: { limit: 0 } })) {
    if (!("instance" in event) || (event.type === "node-settled" && event.outcome === "cancelled")) continue;
    const key = refToString(event.instance);
    if (settled.delete(key)) order.push(key);
  }
  // The rest has no event, because the program crashed after it had stored the answer. So these answers were the last
  // ones.
  return new ReplaySettleOrder([...order, ...settled]);
}

/**
 * Whether the script waited for the result. It doesn't wait for reports, or for charts and the like that it declares.
 */
function claimsOnReplay({ kind, status, result }: NodeRecord): boolean {
  if (kind !== "artifact" || status === "failed") return kind !== "report";
  const artifactKind = (result as Partial<ArtifactRecord> | undefined)?.kind;
  return typeof artifactKind === "string" && !isArtifactPresetOp(artifactKind);
}
