/**
 * If something is requested while it is already being made for somebody else, both get the same result. `atWork`
 * contains what is being made. Later requests start anew.
 */
export function shareWork<Key, Result>(
  atWork: Map<Key, Promise<Result>>,
  key: Key,
  make: () => Promise<Result>,
): Promise<Result> {
  const known = atWork.get(key);
  if (known) return known;
  const work = make().finally(() => atWork.delete(key));
  atWork.set(key, work);
  return work;
}
