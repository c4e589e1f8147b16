// Decides what happens to typed text when the stored text has changed meanwhile, by an agent, another program or
// another window. Neither of the two may be lost.

interface Meeting<Value> {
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
