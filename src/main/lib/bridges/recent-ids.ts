// Platforms deliver a message again when they have missed its acknowledgement.

const DEDUP_MAX = 200;

export class RecentIds {
  readonly #ids = new Set<string>();

  /** False when the id is among the last ones already. Without an id there is nothing to compare. */
  add(id: string | undefined): boolean {
    if (!id) return true;
    if (this.#ids.has(id)) return false;
    this.#ids.add(id);
    if (this.#ids.size > DEDUP_MAX) this.#ids.delete(this.#ids.values().next().value!);
    return true;
  }
}
