// What counts as finished where the script waits. Code that runs alongside its starter is a strand, with a frame of its
// own: it sees what was settled before it started, but what it settles stays in its frame until somebody joins it.
// Otherwise parallel steps would look like a chain.
import { addNew } from "../collections.ts";
import type { Chain, TraceEvent } from "./trace.ts";

/** Steps that are waited for certainly, and those that may be. */
export interface Claim {
  certain: string[];
  maybe: string[];
}

interface Strand {
  region: string;
  /** The steps issued while it was the innermost open strand. */
  issued: Set<string>;
  settled: Set<string>;
}

export class Settling {
  readonly issued = new Set<string>();
  /** All strands so far, in the order of their opening. */
  readonly strandRegions: string[] = [];
  readonly #rootSettled = new Set<string>();
  readonly #open: Strand[] = [];
  /** A strand is joined at most once. */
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

  /** The events of a point where the script waits for these steps, and for the promises of these strands. */
  barrier(claim: Claim, awaitedStrands: string[], regions: Chain): TraceEvent[] {
    const joined = this.#joinStrands(claim, awaitedStrands);
    const certain = [...claim.certain, ...joined.certain.flatMap((strand) => [...strand.settled])];
    let maybe = [...claim.maybe, ...joined.maybe.flatMap((strand) => [...strand.settled])];
    // Waiting for something unknown may mean waiting for any step that has started.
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

  /** Gives those that were not visibly settled yet. */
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
