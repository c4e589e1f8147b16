// A message that was stopped in its first second stands in the transcript, but never reached the agent loop's memory. The
// person sees it, and may refer to it, so the next prompt brings it along.
import type { SessionStore } from "../../sessions/session-store.ts";
import { isReply, userTextOf } from "../../sessions/transcript-lines.ts";
import { isCompactCommand } from "./message-text.ts";

/** `prompt` is that of the person's newest message. */
export function buildUnheardMessagesPrompt(sessions: SessionStore, sessionId: string, prompt: string): string {
  const bindings = sessions.getAgentSessionMeta(sessionId)?.piEntryBindings ?? {};
  const transcript = sessions.getAgentSessionSDKMessages(sessionId);
  const earlier = transcript.slice(
    0,
    transcript.findLastIndex((line) => userTextOf(line) !== undefined),
  );
  const heard = earlier.findLastIndex((line) => isReply(line) || Object.hasOwn(bindings, line.uuid ?? ""));
  const forSpecialists = new Set(sessions.listAgentSessions().map((child) => child.sourceMentionMessageUuid));
  const unheard = earlier.slice(heard + 1).flatMap((line) => {
    const text = userTextOf(line);
    return text && !isCompactCommand(text) && !forSpecialists.has(line.uuid ?? "") ? [`[user]: ${text}`] : [];
  });
  if (unheard.length === 0) return prompt;
  return [
    "<unanswered_messages>",
    "用户此前发过下面的消息，但在你处理之前就停止了。它们只是背景，以最新的消息为准。",
    ...unheard,
    "</unanswered_messages>",
    "",
    prompt,
  ].join("\n");
}
