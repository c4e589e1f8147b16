// Functions for creating cells with state for each session. They register the cells, so that the state of a session can
// be deleted from all of them, including those of other areas.
import { type Atom, atom, type PrimitiveAtom, type Setter } from "jotai";
import { type AtomFamily, atomFamily } from "jotai-family";
import { removeMapKey, setMember } from "./collections.ts";

/**
 * How long an entry is kept. "view": until the session is removed from the list, including when it is archived or
 * moved. "session": until the session is deleted, for state that the core also keeps (open questions, queued messages).
 */
export type Lifetime = "view" | "session";

type Forget = (set: Setter, sessionId: string) => void;

const forgetters: Record<Lifetime, Forget[]> = { view: [], session: [] };

const families: AtomFamily<string, Atom<unknown>>[] = [];
/**
 * The page of a deleted session is still mounted for a moment, and may create cells again. They are removed with the
 * next deletion.
 */
let lastDeleted: string[] = [];

export function sessionMapAtom<Value>(
  lifetime: Lifetime = "view",
  cell: PrimitiveAtom<Map<string, Value>> = atom(new Map<string, Value>()),
): PrimitiveAtom<Map<string, Value>> {
  forgetters[lifetime].push((set, id) => set(cell, (map) => removeMapKey(map, id)));
  return cell;
}

export function sessionSetAtom(lifetime: Lifetime): PrimitiveAtom<Set<string>> {
  const cell = atom(new Set<string>());
  forgetters[lifetime].push((set, id) => set(cell, (members) => setMember(members, id, false)));
  return cell;
}

/** Creates a cell for each session when it is first used. */
export function sessionFamily<Cell extends Atom<unknown>>(make: (sessionId: string) => Cell): AtomFamily<string, Cell> {
  const family = atomFamily(make);
  families.push(family);
  return family;
}

/**
 * Registers a clean-up function for state outside of cells, such as caches and object URLs. It runs before the cells
 * are cleared.
 */
export function onSessionForgotten(forget: Forget, lifetime: Lifetime = "view"): void {
  forgetters[lifetime].unshift(forget);
}

/**
 * Deletes the state of sessions that were removed from the list. For deleted sessions, this includes the cells with the
 * lifetime "session".
 */
export const forgetSessionsAtom = atom(null, (_get, set, ids: Iterable<string>, deleted: boolean) => {
  const gone = [...ids];
  for (const id of gone) {
    for (const forget of forgetters.view) forget(set, id);
    if (deleted) for (const forget of forgetters.session) forget(set, id);
  }
  for (const family of families) for (const id of [...lastDeleted, ...gone]) family.remove(id);
  if (deleted) lastDeleted = gone;
});
