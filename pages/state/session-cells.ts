// Cells that hold something for each session. They are made here so that a session can be forgotten in every one of
// them: nobody has to keep a list of cells, and pages of other areas join in by making theirs the same way.
import { type Atom, atom, type PrimitiveAtom, type Setter } from "jotai";
import { type AtomFamily, atomFamily } from "jotai-family";
import { removeMapKey, setMember } from "./collections.ts";

/**
 * How long an entry stays. "view": until the session leaves the list, also by being archived or moved. "session": until
 * the session is deleted, because it says what the core still knows (questions that wait, queued messages).
 */
export type Lifetime = "view" | "session";

type Forget = (set: Setter, sessionId: string) => void;

const forgetters: Record<Lifetime, Forget[]> = { view: [], session: [] };

const families: AtomFamily<string, Atom<unknown>>[] = [];
/**
 * The page of a deleted session is still shown for a moment, and may create cells again. These are removed with the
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

/** One cell for each session, made on first use. */
export function sessionFamily<Cell extends Atom<unknown>>(make: (sessionId: string) => Cell): AtomFamily<string, Cell> {
  const family = atomFamily(make);
  families.push(family);
  return family;
}

/**
 * Registers a clean-up for things that are not in cells, such as caches and object addresses. It runs before the cells
 * are emptied.
 */
export function onSessionForgotten(forget: Forget, lifetime: Lifetime = "view"): void {
  forgetters[lifetime].unshift(forget);
}

/**
 * Empties every cell of the sessions that left the list; for deleted sessions also what only the core had kept alive.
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
