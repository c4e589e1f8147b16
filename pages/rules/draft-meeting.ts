// Decides what happens to typed text when the stored text has changed meanwhile, by an agent, another program or
// another window. Neither of the two may be lost.

export interface Meeting<Value> {
  /** What was stored when the draft began. */
  read: Value;
  /** What is stored at this moment. */
  now: Value;
  typed: Value;
}

/**
 * "same": there is nothing to do. "take": nothing was typed, so the stored value is shown. "write": only the person has
 * changed the value, so it is saved. "ask": both have changed, and the person chooses one of them.
 */
export type MeetingOutcome = "same" | "take" | "write" | "ask";

export function meetStored<Value>(
  { read, now, typed }: Meeting<Value>,
  isSame: (a: Value, b: Value) => boolean = Object.is,
): MeetingOutcome {
  if (isSame(typed, now)) return "same";
  if (isSame(typed, read)) return "take";
  return isSame(now, read) ? "write" : "ask";
}

/**
 * Returns what is stored after both changes. What both sides have changed is that of the `winner`. Without one, the
 * person has to choose first, and this returns undefined.
 */
export type Merge<Value> = (meeting: Meeting<Value>, winner?: "now" | "typed") => Value | undefined;

export const mergeWhole =
  <Value>(isSame?: (a: Value, b: Value) => boolean): Merge<Value> =>
  (meeting, winner) => {
    const outcome = meetStored(meeting, isSame);
    if (outcome === "ask") return winner && meeting[winner];
    return outcome === "write" ? meeting.typed : meeting.now;
  };

/** Merges records member by member. The person is only asked about some of them, and wins for the others. */
export const mergeMembers =
  <Value extends object>(asksAbout: (member: keyof Value) => boolean = () => true): Merge<Value> =>
  ({ read, now, typed }, winner) => {
    const merged = { ...now };
    for (const key of Object.keys({ ...read, ...now, ...typed }) as (keyof Value)[]) {
      const outcome = meetStored<unknown>({ read: read[key], now: now[key], typed: typed[key] }, isSameData);
      const isDisputed = outcome === "ask" && asksAbout(key);
      if (isDisputed && !winner) return undefined;
      if (outcome === "write" || (outcome === "ask" && !(isDisputed && winner === "now"))) merged[key] = typed[key];
      if (merged[key] === undefined) delete merged[key];
    }
    return merged;
  };

export const isSameData = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);
