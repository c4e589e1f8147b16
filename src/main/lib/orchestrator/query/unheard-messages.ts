// What the person sees of the last turn, but the model doesn't: a message that was stopped in its first second never
// reached the agent loop's memory, and a reply that was stopped or failed half-way is kept back there. The person may
// refer to both, so the next prompt brings them along.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { tellMentions } from "@velmora/shared/utils/mention-tokens.ts";
import type { SessionStore } from "../../sessions/session-store.ts";
import { cutReplyOf, isReply, userTextOf } from "../../sessions/transcript-lines.ts";
import { isCompactCommand } from "./message-text.ts";

/** `prompt` is that of the person's newest message. */
export function buildUnheardMessagesPrompt(sessions: SessionStore, sessionId: string, prompt: string): string {
  const bindings = sessions.getAgentSessionMeta(sessionId)?.piEntryBindings ?? {};
  const isKnown = (line: SDKMessage) =>
    cutReplyOf(line) === undefined && (isReply(line) || Object.hasOwn(bindings, line.uuid ?? ""));
  const sinceKnown: SDKMessage[] = [];
  let isEarlier = false;
  for (const line of sessions.latestMessages(sessionId)) {
    if (isEarlier && isKnown(line)) break;
    if (isEarlier) sinceKnown.unshift(line);
    else isEarlier = userTextOf(line) !== undefined;
  }
  const titleOf = (id: string) => sessions.getAgentSessionMeta(id)?.title;
  const forSpecialists = new Set(sessions.listAgentSessions().map((child) => child.sourceMentionMessageUuid));
  const unheard = sinceKnown.flatMap((line) => {
    const reply = cutReplyOf(line);
    if (reply) return [`[assistant]: ${reply}`];
    const text = userTextOf(line);
    return text && !isCompactCommand(text) && !forSpecialists.has(line.uuid ?? "")
      ? [`[user]: ${tellMentions(text, titleOf)}`]
      : [];
  });
  if (unheard.length === 0) return prompt;
  return [
    "<interrupted_messages>",
    "你此前没有完成就停下了。下面的内容用户能看到，你的记忆里却没有：没有处理的消息，或只写了一半的回复。它们只是背景，以最新的消息为准。",
    ...unheard,
    "</interrupted_messages>",
    "",
    prompt,
  ].join("\n");
}
