// Keeps track of the steps that are finished when the script has waited. Code that runs alongside the code that started
// it is called a strand. It knows which steps were finished before it began. Steps that finish in it only count for
// other code after that has waited for the strand. Otherwise, parallel steps would look like a sequence.
import { addNew } from "../collections.ts";
import type { Chain, TraceEvent } from "./trace.ts";

/** The steps for which the script certainly waits, and those for which it possibly waits. */
export interface Claim {
  certain: string[];
  maybe: string[];
}

interface Strand {
  region: string;
  /** The steps that were started directly in this strand, and not in another one inside of it. */
  issued: Set<string>;
  settled: Set<string>;
}

export class Settling {
  readonly issued = new Set<string>();
  /** All strands so far, in the order in which they began. */
  readonly strandRegions: string[] = [];
  readonly #rootSettled = new Set<string>();
  readonly #open: Strand[] = [];
  /** The strands for which the script hasn't waited yet. It only waits once for each. */
  readonly #unjoined = new Map<string, Strand>();

  issue(step: string): void {
    this.issued.add(step);
    this.#open.at(-1)?.issued.add(step);
  }

  inStrand(region: string, walk: () => void): void {
    const strand: Strand = { region, issued: new Set(), settled: new Set() };
    this.strandRegions.push(region);
    this.#unjoined.set(region, strand);
    this.#open.push(strand);
    walk();
    this.#open.pop();
  }

  /** Returns the events of a place where the script waits for these steps and strands. */
  barrier(claim: Claim, awaitedStrands: string[], regions: Chain): TraceEvent[] {
    const joined = this.#joinStrands(claim, awaitedStrands);
    const certain = [...claim.certain, ...joined.certain.flatMap((strand) => [...strand.settled])];
    let maybe = [...claim.maybe, ...joined.maybe.flatMap((strand) => [...strand.settled])];
    // If it isn't known what the script waits for, it may be any step that has started.
    if (certain.length + maybe.length === 0) maybe = [...this.issued];

    const settles = [
      { steps: this.#settle(certain), maybe: false },
      { steps: this.#settle(maybe), maybe: true },
    ].filter(({ steps }) => steps.length > 0);
    const joins = [...joined.certain, ...joined.maybe].map((strand) => strand.region);
    if (settles.length === 0 && joins.length > 0) settles.push({ steps: [], maybe: false });
    return settles.map((settle, index) => ({
      at: "settle",
      ...settle,
      ...(index === 0 && joins.length > 0 && { joins }),
      regions,
    }));
  }

  /** Marks the steps as finished, and returns those that weren't marked yet. */
  #settle(steps: string[]): string[] {
    const frames = [this.#rootSettled, ...this.#open.map((strand) => strand.settled)];
    return steps.filter((step) => !frames.some((frame) => frame.has(step)) && addNew(frames.at(-1)!, step));
  }

  #joinStrands(claim: Claim, awaitedStrands: string[]): { certain: Strand[]; maybe: Strand[] } {
    const certain: Strand[] = [];
    const maybe: Strand[] = [];
    const take = (strand: Strand, list: Strand[]) => {
      this.#unjoined.delete(strand.region);
      list.push(strand);
    };
    for (const region of awaitedStrands) {
      const strand = this.#unjoined.get(region);
      if (strand) take(strand, certain);
    }
    for (const strand of this.#unjoined.values()) {
      if (this.#open.includes(strand)) continue;
      if (claim.certain.some((step) => strand.issued.has(step))) take(strand, certain);
      else if (claim.maybe.some((step) => strand.issued.has(step))) take(strand, maybe);
    }
    return { certain, maybe };
  }
}
