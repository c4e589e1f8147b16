// Helpers for the many maps of the analysis. All of them keep the order of insertion, which fixes the order of every
// list that leaves the compiler.

export function getOrCreate<Key, Value>(map: Map<Key, Value>, key: Key, create: () => NoInfer<Value>): Value {
  let value = map.get(key);
  if (value === undefined) {
    value = create();
    map.set(key, value);
  }
  return value;
}

/** Adds to the set under the key, and tells whether that is news. */
export function addTo<Key, Item>(map: Map<Key, Set<Item>>, key: Key, item: Item): boolean {
  return addNew(
    getOrCreate(map, key, () => new Set()),
    item,
  );
}

export function addNew<Item>(set: Set<Item>, item: Item): boolean {
  return set.size < set.add(item).size;
}

export function mapValues<Key, Value, Result>(
  map: Map<Key, Value>,
  change: (value: Value) => Result,
): Map<Key, Result> {
  return new Map([...map].map(([key, value]) => [key, change(value)]));
}

/** Keeps the first item of each key in its place, and lets it take in the later ones. */
export function mergeByKey<Item>(
  items: Iterable<Item>,
  keyOf: (item: Item) => string,
  merge: (first: Item, later: Item) => Item = (first) => first,
): Item[] {
  const merged = new Map<string, Item>();
  for (const item of items) {
    const key = keyOf(item);
    const first = merged.get(key);
    merged.set(key, first === undefined ? item : merge(first, item));
  }
  return [...merged.values()];
}

/** The record without its fields that have no value: what leaves the analysis omits an optional field. */
export function compact<Shape extends object>(record: Shape): Shape {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Shape;
}

export function nonEmpty<Item>(list: Item[]): Item[] | undefined {
  return list.length > 0 ? list : undefined;
}

/** Gives "kind#1", "kind#2" and so on, counting each kind for itself. */
export function createIdCounter<Kind extends string>(): (kind: Kind) => string {
  const counts = new Map<Kind, number>();
  return (kind) => {
    const count = (counts.get(kind) ?? 0) + 1;
    counts.set(kind, count);
    return `${kind}#${count}`;
  };
}
