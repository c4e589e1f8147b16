// What a person has said in a session, for an agent whose own memory of it was summarised.
import { existsSync } from "node:fs";
import type { SaidMessage } from "@velmora/shared/types/agent-runtime.ts";
import { tellMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { inTurns } from "../storage/in-turns.ts";
import type { SessionIndex } from "./session-store.ts";
import { linesFromEnd } from "./transcript-end.ts";
import { userTextOf } from "./transcript-lines.ts";
import { parseLine, transcriptPath } from "./transcripts.ts";

/**
 * The newest first, up to about `limit` characters. Messages that were edited or taken back aren't in the transcript
 * any more. Those for a specialist are left out, since another agent has answered them.
 */
export async function readSaidMessages(
  sessions: Pick<SessionIndex, "getAgentSessionMeta" | "listAgentSessions">,
  sessionId: string,
  limit: number,
): Promise<SaidMessage[]> {
  const path = transcriptPath(sessionId);
  if (!existsSync(path)) return [];
  const bindings = sessions.getAgentSessionMeta(sessionId)?.piEntryBindings ?? {};
  const titleOf = (id: string) => sessions.getAgentSessionMeta(id)?.title;
  const forSpecialists = new Set(sessions.listAgentSessions().map((child) => child.sourceMentionMessageUuid));
  const said: SaidMessage[] = [];
  let left = limit;
  for await (const { text: line } of inTurns(linesFromEnd(path))) {
    // Most of a transcript are long results of tools, which needn't be parsed.
    const message = line.includes('"type":"user"') && !line.includes('"tool_result"') ? parseLine(line) : undefined;
    const text = userTextOf(message)?.trim();
    const { uuid } = message ?? {};
    if (!message || !uuid || !text || text.startsWith("/compact") || forSpecialists.has(uuid)) continue;
    said.push({ uuid, entryId: bindings[uuid], text: tellMentions(text, titleOf), at: message._createdAt ?? 0 });
    left -= text.length;
    if (left < 0) break;
  }
  return said;
}
