// Groups a session's messages into the items of the conversation: messages of the person, turns of the agent, and
// notices, for instance about a compaction. The items contain the original message objects, so that components can
// compare them by identity.
import type { SDKAssistantMessage, SDKMessage, SDKSystemMessage } from "@velmora/shared/types/agent-message.ts";
import {
  getSDKCompactStatus,
  isPersistableSDKSystemMessage,
  isPlainNotice,
} from "@velmora/shared/utils/compact-status.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { nameMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { COMPACTION_TEXTS } from "../../rules/session-outline.ts";
import {
  expandThinkTags,
  getContentBlocks,
  getMessageCreatedAt,
  getMessageText,
  isRealUserMessage,
  stripWorkflowResultMarker,
} from "./message-text.ts";
import { parseUserMessageText } from "./user-message-text.ts";

export interface UserItem {
  type: "user";
  message: SDKMessage;
  /** The person has stopped the run before there was an answer. */
  isStopped?: true;
}

export interface AssistantTurn {
  type: "assistant-turn";
  /** Contains at least one message. Messages of delegated agents are included. */
  assistantMessages: SDKAssistantMessage[];
  /** All messages of the turn in their order, including tool results, results and progress. */
  turnMessages: SDKMessage[];
  /** The message that the turn answers. Undefined if a background task has started it. */
  inputMessage?: SDKMessage;
  model?: string;
  createdAt?: number;
  startsAfterWake?: true;
  /** Set if the person's next message has interrupted the turn: how long the agent had worked on it. */
  interruptedAfterMs?: number;
}

export interface SystemItem {
  type: "system";
  /** The latest message about this event. */
  message: SDKSystemMessage;
  /** The first message about this event. It identifies the item, even if `message` changes. */
  identityMessage: SDKSystemMessage;
}

export type AgentTurn = UserItem | AssistantTurn | SystemItem;

export function groupMessagesIntoTurns(messages: readonly SDKMessage[], sessionModelId?: string): AgentTurn[] {
  const items: AgentTurn[] = [];
  let open: AssistantTurn | undefined;
  /** The last finished turn, because a result and the changed files may arrive after the turn has ended. */
  let lastClosed: AssistantTurn | undefined;
  let hasLateResult = false;
  let inputMessage: SDKMessage | undefined;
  let isWoken = false;

  const close = () => {
    if (!open) return;
    items.push(open);
    lastClosed = open;
    hasLateResult = false;
    open = undefined;
  };
  const showSystemMessage = (message: SDKSystemMessage) => {
    close();
    const previous = items.at(-1);
    if (previous?.type === "system" && continuesCompaction(previous.message, message)) previous.message = message;
    else items.push({ type: "system", message, identityMessage: message });
  };

  for (const message of messages) {
    // Stored messages of older versions may have types that no longer exist.
    if ((message.type as string) === "prompt_suggestion") continue;
    // It is about turns that are gone.
    if (message.type === "system" && message.subtype === "files_left") continue;
    if (isRealUserMessage(message)) {
      close();
      items.push({ type: "user", message });
      inputMessage = message;
      isWoken = false;
      lastClosed = undefined;
    } else if (message.type === "assistant") {
      if (message.isReplay) continue;
      if (open) {
        open.assistantMessages.push(message);
        open.turnMessages.push(message);
        continue;
      }
      const model = message._channelModelId || message.message.model || sessionModelId;
      open = {
        type: "assistant-turn",
        assistantMessages: [message],
        turnMessages: [message],
        ...(inputMessage && { inputMessage }),
        ...(model && { model }),
        ...findTurnTime(message, inputMessage),
        ...(isWoken && { startsAfterWake: true }),
      };
      isWoken = false;
    } else if (message.type === "system" && isPersistableSDKSystemMessage(message)) {
      showSystemMessage(message);
    } else if (open) {
      open.turnMessages.push(message);
    } else if (message.type === "system" && message.subtype === "task_notification") {
      isWoken = true;
      inputMessage = undefined;
    } else if (message.type === "result") {
      if (!hasLateResult) lastClosed?.turnMessages.push(message);
      hasLateResult = true;
    } else if (message.type === "system" && message.subtype === "files_changed") {
      lastClosed?.turnMessages.push(message);
    } else if (message.type === "system" && message.subtype === "stopped") {
      const asked = items.findLast((item) => item.type === "user");
      if (lastClosed) lastClosed.turnMessages.push(message);
      else if (asked) asked.isStopped = true;
    }
  }
  close();
  return items;
}

/**
 * Leaves out the compactions, which are shown as progress beside the list. A run that was compacted before it was done
 * goes on in the same answer, also if it was paused meanwhile. An answer learns here that the next message has
 * interrupted it.
 */
export function withoutCompactions(items: AgentTurn[]): AgentTurn[] {
  const shown: AgentTurn[] = [];
  for (const item of items) {
    if (item.type === "system" && getSDKCompactStatus(item.message)) continue;
    const previous = shown.at(-1);
    if (previous?.type === "assistant-turn" && item.type === "user" && item.message.type === "user") {
      const { _interruptedAfterMs: interruptedAfterMs } = item.message;
      if (interruptedAfterMs !== undefined) shown[shown.length - 1] = { ...previous, interruptedAfterMs };
    }
    const isContinued =
      previous?.type === "assistant-turn" &&
      item.type === "assistant-turn" &&
      !item.startsAfterWake &&
      !previous.turnMessages.some((message) => message.type === "result" && message.subtype !== "paused");
    if (!isContinued) shown.push(item);
    else {
      const assistantMessages = [...previous.assistantMessages, ...item.assistantMessages];
      shown[shown.length - 1] = {
        ...previous,
        assistantMessages,
        turnMessages: [...previous.turnMessages, ...item.turnMessages],
      };
    }
  }
  return shown;
}

/** The time of an answer is the start of its run, which may be earlier than a message that was added to the run. */
function findTurnTime(answer: SDKMessage, input?: SDKMessage): { createdAt?: number } {
  const { createdAt } = getMessageCreatedAt(answer);
  if (createdAt === undefined) return {};
  return { createdAt: Math.max(createdAt, (input && getMessageCreatedAt(input).createdAt) ?? 0) };
}

/** All messages about one compaction form one item. After it is finished, the next compaction gets a new one. */
function continuesCompaction(previous: SDKSystemMessage, next: SDKSystemMessage): boolean {
  const [before, now] = [getSDKCompactStatus(previous), getSDKCompactStatus(next)];
  return Boolean(before && now) && (now !== "compacting" || before === "compacting");
}

// Short texts of the items, for the rail beside the conversation.

const PREVIEW_LENGTH = 200;

export function getTurnPreview(item: AgentTurn): string {
  switch (item.type) {
    case "user":
      return headOf(
        nameMentions(parseUserMessageText(stripWorkflowResultMarker(getMessageText(item.message) ?? "")).text),
        PREVIEW_LENGTH,
      );
    case "system": {
      const status = getSDKCompactStatus(item.message);
      if (status === "noop" && item.message.message) return item.message.message;
      if (status) return COMPACTION_TEXTS[status];
      if (isPlainNotice(item.message)) return item.message.message ?? "";
      return item.message.subtype === "permission_denied" ? "权限检查已拒绝操作" : "";
    }
    case "assistant-turn":
      return headOf(
        contentTexts(item.assistantMessages.flatMap((message) => expandThinkTags(getContentBlocks(message)))).join(" "),
        PREVIEW_LENGTH,
      );
  }
}
