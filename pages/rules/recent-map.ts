/**
 * A map with a limited number of entries: the one that wasn't used for the longest time is removed. A key is a list of
 * parts.
 */
export class RecentMap<Value extends object> {
  readonly #entries = new Map<string, Value>();
  readonly #limit: number;

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Also makes the entry the most recently used one. */
  get(...key: unknown[]): Value | undefined {
    const value = this.#entries.get(JSON.stringify(key));
    if (value) this.set(value, ...key);
    return value;
  }

  set(value: Value, ...key: unknown[]): void {
    const name = JSON.stringify(key);
    this.#entries.delete(name);
    this.#entries.set(name, value);
    if (this.#entries.size > this.#limit) this.#entries.delete(this.#entries.keys().next().value!);
  }

  delete(...key: unknown[]): void {
    this.#entries.delete(JSON.stringify(key));
  }

  /** Removes all entries whose keys begin with these parts, and returns them. */
  drop(...parts: unknown[]): Value[] {
    const start = `${JSON.stringify(parts).slice(0, -1)},`;
    const dropped = [...this.#entries].filter(([name]) => name.startsWith(start));
    for (const [name] of dropped) this.#entries.delete(name);
    return dropped.map(([, value]) => value);
  }
}
