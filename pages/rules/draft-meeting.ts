// What a person has typed meets what is stored, which somebody else may have changed meanwhile: an agent, another
// program, another window. Neither side may be lost.

interface Meeting<Value> {
  /** What was stored when the draft began. */
  read: Value;
  /** What is stored at this moment. */
  now: Value;
  typed: Value;
}

/**
 * "same": there is nothing to do. "take": nothing was typed, and what is stored now takes its place. "write": only the
 * person has changed it. "ask": both have, and the person chooses between them.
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
