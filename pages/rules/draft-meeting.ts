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

/** What is stored after both changes. Undefined if the person has to choose one of them. */
export type Merge<Value> = (meeting: Meeting<Value>) => Value | undefined;

export function mergeWhole<Value>(
  meeting: Meeting<Value>,
  isSame?: (a: Value, b: Value) => boolean,
): Value | undefined {
  const outcome = meetStored(meeting, isSame);
  if (outcome === "ask") return undefined;
  return outcome === "write" ? meeting.typed : meeting.now;
}

/** Merges records member by member. Undefined if both sides have changed one of the members that `asksAbout` names. */
export function mergeMembers<Value extends object>(
  { read, now, typed }: Meeting<Value>,
  asksAbout: (member: keyof Value) => boolean = () => true,
): Value | undefined {
  const merged = { ...now };
  for (const key of Object.keys({ ...read, ...now, ...typed }) as (keyof Value)[]) {
    const outcome = meetStored<unknown>({ read: read[key], now: now[key], typed: typed[key] }, isSameData);
    if (outcome === "ask" && asksAbout(key)) return undefined;
    if (outcome === "write" || outcome === "ask") merged[key] = typed[key];
    if (merged[key] === undefined) delete merged[key];
  }
  return merged;
}

export const isSameData = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);
