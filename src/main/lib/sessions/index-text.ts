// The text of the session index. Nearly every step of a run changes one record, and to put thousands of others into words again
// each time would be felt. So the text of each is kept for as long as the record, which is replaced when it changes.
import { randomUUID } from "node:crypto";
import type { AgentSessionIndex, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";

/** Gives the same as `JSON.stringify(index, null, 2)`. */
export function createIndexText(): (index: AgentSessionIndex) => Uint8Array {
  const texts = new WeakMap<AgentSessionMeta, Buffer>();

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
    const [before, after] = JSON.stringify({ ...index, sessions: place }, null, 2).split(`"${place}"`);
    const records = Buffer.concat(sessions.map(textOf));
    return Buffer.concat([Buffer.from(`${before}[`), records.subarray(0, -1), Buffer.from(`\n  ]${after}`)]);
  };
}
