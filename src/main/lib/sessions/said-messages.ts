// What a person has said in a session, for an agent whose own memory of it was summarised.
import { existsSync } from "node:fs";
import { decisionOf } from "@velmora/session-core/decisions.ts";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { SaidMessage } from "@velmora/shared/types/agent-runtime.ts";
import { unwrapBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { headOf, tailOf } from "@velmora/shared/utils/cut-text.ts";
import { tellMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import { saidAt, withoutMarks } from "@velmora/shared/utils/user-message.ts";
import { withPauses } from "../storage/with-pauses.ts";
import type { SessionIndex } from "./session-store.ts";
import { linesFromEnd } from "./transcript-end.ts";
import { isRefusal, userTextOf } from "./transcript-lines.ts";
import { parseLine, transcriptPath } from "./transcripts.ts";

/** A command, and what the program itself has sent. */
const NOT_SAID = /^(?:\/compact\b|<!--[A-Z]+_WORKFLOW_RESULT-->)/;
/** The line may hold what the person has decided when a tool asked them. */
const MAY_DECIDE = new RegExp(`"(?:approved|answers)":|${HALTED.planSentBack}`);

/** What the person has said or decided in this line, without what the program has put around it. */
export function saidIn(line: SDKMessage | undefined): string {
  const written = unwrapBotMessage(userTextOf(line) ?? decisionOf(line) ?? "").trim();
  return NOT_SAID.test(written) ? "" : withoutMarks(written).trim();
}

/** How much a long text counts of the limit at most, so that a few pasted mails don't hide what was said before them. */
const COUNTED_SHARE = 1 / 400;

/** How many characters a text takes of `limit`. */
export const countSaid = (text: string, limit: number): number => Math.min(text.length, limit * COUNTED_SHARE);

/** The agent is told even less of a long text. */
function withoutMiddle(text: string, limit: number): string {
  return text.length <= limit ? text : `${headOf(text, limit / 2)}\n[……此处省略……]\n${tailOf(text, limit / 2)}`;
}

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
  const known = new Set<string>();
  let left = limit;
  let next = "";
  for await (const { text: line } of withPauses(linesFromEnd(path))) {
    const isRefused = next.includes('"_errorCode"') && isRefusal(parseLine(next));
    next = line;
    // Most of a transcript are long results of tools, which needn't be parsed.
    const mayCount = line.includes('"type":"user"') && (!line.includes('"tool_result"') || MAY_DECIDE.test(line));
    const message = mayCount ? parseLine(line) : undefined;
    const text = saidIn(message);
    const { uuid } = message ?? {};
    if (!message || !uuid || !text || forSpecialists.has(uuid)) continue;
    // The agent loop knows what was refused of the messages that it remembers.
    if (isRefused && !bindings[uuid]) continue;
    // A daily task says the same each time.
    if (known.has(text)) continue;
    known.add(text);
    const told = withoutMiddle(tellMentions(text, titleOf), limit / 4);
    said.push({ uuid, entryId: bindings[uuid], text: told, at: saidAt(message) });
    left -= countSaid(text, limit);
    if (left < 0) break;
  }
  return said;
}
