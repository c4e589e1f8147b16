// Builds the text of the session index. Nearly every step of a run changes one record, and it would be too slow to
// convert thousands of others to text each time. So the text of each record is kept until the record is replaced, which
// happens at each change.
import { randomUUID } from "node:crypto";
import type { AgentSessionIndex, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";

/** Returns the same as `JSON.stringify(index, null, 2)`. The next call overwrites the returned bytes. */
export function createIndexText(): (index: AgentSessionIndex) => Uint8Array {
  const texts = new WeakMap<AgentSessionMeta, Buffer>();
  let room = Buffer.alloc(0);

  const textOf = (session: AgentSessionMeta) => {
    const known = texts.get(session);
    if (known) return known;
    const text = Buffer.from(`\n    ${JSON.stringify(session, null, 2).replaceAll("\n", "\n    ")},`);
    texts.set(session, text);
    return text;
  };

  return (index) => {
    const { sessions } = index;
    if (sessions.length === 0) return Buffer.from(JSON.stringify(index, null, 2));
    const place = randomUUID();
    const [before, after] = JSON.stringify({ ...index, sessions: place }, null, 2)
      .split(`"${place}"`)
      .map((text) => Buffer.from(text));
    const pieces = [before!, OPENING, ...sessions.map(textOf), CLOSING, after!];
    const size = pieces.reduce((sum, { length }) => sum + length, 0);
    // Memory is used again, because allocating this much would take longer than all the rest.
    if (size > room.length) room = Buffer.allocUnsafeSlow(2 * size);
    let end = 0;
    for (const piece of pieces) {
      // No comma follows the last record.
      if (piece === CLOSING) end -= 1;
      end += piece.copy(room, end);
    }
    return room.subarray(0, end);
  };
}

const OPENING = Buffer.from("[");
const CLOSING = Buffer.from("\n  ]");
