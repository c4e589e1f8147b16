/**
 * Who asks for something while it is being made for somebody else gets the same result. `atWork` has what is being made.
 * The next one who asks afterwards gets it anew.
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
