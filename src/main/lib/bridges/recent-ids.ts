// Recognises messages that are delivered twice, because the platform has missed the acknowledgement.

/** Feishu delivers a message again up to six hours later. A busy group has many others until then. */
const DEDUP_MAX = 5000;

export class RecentIds {
  readonly #ids = new Set<string>();

  /** Returns false if the id is one of the latest ones. Always true without an id. */
  add(id: string | undefined): boolean {
    if (!id) return true;
    if (this.#ids.has(id)) return false;
    this.#ids.add(id);
    if (this.#ids.size > DEDUP_MAX) this.#ids.delete(this.#ids.values().next().value!);
    return true;
  }
}
