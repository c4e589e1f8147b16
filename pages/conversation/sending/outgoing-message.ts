// One message on its way to the core: its texts, and what it mentions.
import type { AgentMessageMentions, AgentSendMessageInput } from "@velmora/shared/types/agent-session.ts";
import { WORKFLOW_RESULT_MARKER } from "@velmora/shared/types/workflow.ts";
import type { QueuedMessage } from "../../rules/queued-message.ts";
import { buildQuotedBlock, expandAgentHistoryQuoteTokens } from "../../rules/selection-quotes.ts";
import type { MentionTokens } from "../composer/mention-tokens.ts";
import { buildQueuedMessageTexts } from "../composer/queued-messages.ts";

/** Quotes of the conversation are written out here and no earlier: wherever a message waits, they are short labels. */
export function composeMessage(
  message: QueuedMessage,
): Pick<AgentSendMessageInput, "userMessage" | "rawUserMessage"> & AgentMessageMentions {
  const { workflowResult, text } = message;
  if (workflowResult) return { userMessage: workflowResult, rawUserMessage: WORKFLOW_RESULT_MARKER + text };
  const quote = message.quotedSelection ? buildQuotedBlock(message.quotedSelection) : "";
  const { rawText, sdkText, mentions } = buildQueuedMessageTexts(message, quote);
  return {
    userMessage: expandAgentHistoryQuoteTokens(sdkText),
    rawUserMessage: expandAgentHistoryQuoteTokens(rawText),
    ...mentionLists(mentions),
  };
}

export function mentionLists({ cleanedText: _text, ...lists }: MentionTokens): AgentMessageMentions {
  return Object.fromEntries(Object.entries(lists).filter(([, ids]) => ids.length > 0));
}
