// Functions that change copies of maps, sets and lists. If nothing changes, they return the same object.

export function setMapKey<Key, Value>(map: Map<Key, Value>, key: Key, value: Value): Map<Key, Value> {
  return map.has(key) && Object.is(map.get(key), value) ? map : new Map(map).set(key, value);
}

export function removeMapKey<Key, Value>(map: Map<Key, Value>, key: Key): Map<Key, Value> {
  if (!map.has(key)) return map;
  const copy = new Map(map);
  copy.delete(key);
  return copy;
}

/** Increases the counter for the key, which makes components that depend on it load again. */
export function bumpMapKey<Key>(map: Map<Key, number>, key: Key): Map<Key, number> {
  return new Map(map).set(key, (map.get(key) ?? 0) + 1);
}

/** Sets the list for the key. An empty list removes the key. */
export function setMapList<Key, Value>(map: Map<Key, Value[]>, key: Key, list: Value[]): Map<Key, Value[]> {
  return list.length > 0 ? setMapKey(map, key, list) : removeMapKey(map, key);
}

const BOUNDED_ENTRIES = 20;

/** Sets the value and makes the key the latest one. Only the 20 latest keys are kept. */
export function setBoundedMapEntry<Key, Value>(map: Map<Key, Value>, key: Key, value: Value): Map<Key, Value> {
  const copy = new Map(map);
  copy.delete(key);
  copy.set(key, value);
  for (const oldest of copy.keys()) {
    if (copy.size <= BOUNDED_ENTRIES) break;
    copy.delete(oldest);
  }
  return copy;
}

export function setMember<Value>(set: Set<Value>, value: Value, present: boolean): Set<Value> {
  if (set.has(value) === present) return set;
  const copy = new Set(set);
  if (present) copy.add(value);
  else copy.delete(value);
  return copy;
}

/** Adds the item if the list doesn't contain it, otherwise removes it. */
export function toggled<Item>(items: readonly Item[], item: Item): Item[] {
  return items.includes(item) ? items.filter((other) => other !== item) : [...items, item];
}

export function sameSet<Value>(a: Set<Value>, b: Set<Value>): boolean {
  return a.size === b.size && [...a].every((value) => b.has(value));
}

export function sameMap<Key, Value>(a: Map<Key, Value>, b: Map<Key, Value>): boolean {
  return a.size === b.size && [...a].every(([key, value]) => b.has(key) && Object.is(b.get(key), value));
}

export function sameList<Value>(a: readonly Value[], b: readonly Value[]): boolean {
  return a.length === b.length && a.every((value, index) => Object.is(value, b[index]));
}
