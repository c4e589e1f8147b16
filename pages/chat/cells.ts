// The state of plain chats: replies in progress, tools, prompts, and the settings of each conversation.
import { BUILTIN_DEFAULT_ID, BUILTIN_DEFAULT_PROMPT } from "@velmora/shared/config/builtin-system-prompt.ts";
import type { ChatToolActivity, ChatToolInfo, ReplyWait } from "@velmora/shared/types/chat.ts";
import type { SystemPromptConfig } from "@velmora/shared/types/system-prompt.ts";
import { atom } from "jotai";
import type { ModelChoice } from "../rules/model-channels.ts";
import { isBoolean, isOneOf, steadyAtom, storedAtom } from "../state/cells.ts";
import { conversationsAtom } from "../state/chat.ts";
import { sameSet, setMapKey } from "../state/collections.ts";
import { sessionMapAtom } from "../state/session-cells.ts";

/** The chats of each session, newest first. */
export const sideQuestionsAtom = atom((get) => {
  const newestFirst = get(conversationsAtom).toSorted((a, b) => b.createdAt - a.createdAt);
  return Map.groupBy(newestFirst, ({ sessionId }) => sessionId);
});

/** The chat that the person has selected, for sessions with several chats. By default, the newest is shown. */
export const chosenSideQuestionAtom = sessionMapAtom<string>();

export interface ChatStreamState {
  streaming: boolean;
  content: string;
  reasoning: string;
  model?: string;
  toolActivities: ChatToolActivity[];
  startedAt: number;
  /** Set while the provider is busy. */
  waiting?: ReplyWait;
  /**
   * The reply was stopped, but the event for its end hasn't arrived yet. Until then, no new reply may start, because
   * the event would be applied to it.
   */
  stopping?: boolean;
  /** The context is cleared after this reply has been stored. */
  clearsContext?: boolean;
}

export const newChatStream = (): ChatStreamState => ({
  streaming: false,
  content: "",
  reasoning: "",
  toolActivities: [],
  startedAt: Date.now(),
});

/**
 * The replies in progress, by conversation. After the end of a reply, its entry is kept until the page has loaded the
 * stored reply.
 */
export const chatStreamsAtom = atom(new Map<string, ChatStreamState>());

export const updateChatStreamAtom = atom(
  null,
  (_get, set, id: string, change: (stream: ChatStreamState) => Partial<ChatStreamState>) =>
    set(chatStreamsAtom, (streams) => {
      const stream = streams.get(id) ?? newChatStream();
      return setMapKey(streams, id, { ...stream, ...change(stream) });
    }),
);

const idsOfStreamsAtom = (counts: (stream: ChatStreamState) => boolean | undefined) =>
  steadyAtom(
    (get) => new Set([...get(chatStreamsAtom)].flatMap(([id, stream]) => (counts(stream) ? id : []))),
    sameSet,
  );

export const streamingConversationIdsAtom = idsOfStreamsAtom(({ streaming }) => streaming);
/** The conversations to which no message can be sent at the moment. */
export const busyConversationIdsAtom = idsOfStreamsAtom(({ streaming, stopping }) => streaming || stopping);

export const chatStreamErrorsAtom = atom(new Map<string, string>());
/** Counts the ended replies of each conversation. */
export const chatReloadCounterAtom = atom(new Map<string, number>());

/** The results of the tool calls that had recommended an agent, and whose cards were closed or used. */
export const closedRecommendationsAtom = atom(new Set<string>());

// Tools

export const chatToolsAtom = atom<ChatToolInfo[]>([]);
export const enabledChatToolIdsAtom = atom((get) =>
  get(chatToolsAtom).flatMap(({ meta, enabled, available }) => (enabled && available ? meta.id : [])),
);
export const toolboxActiveAtom = atom((get) => get(enabledChatToolIdsAtom).length > 0);

// System prompts

export const systemPromptsAtom = atom<SystemPromptConfig>({
  prompts: [BUILTIN_DEFAULT_PROMPT],
  defaultPromptId: BUILTIN_DEFAULT_ID,
  appendDateTimeAndUserName: true,
});
export const selectedSystemPromptIdAtom = storedAtom<string>(
  "velmora-selected-system-prompt-id",
  BUILTIN_DEFAULT_ID,
  (value) => typeof value === "string",
);
export const defaultSystemPromptIdAtom = atom((get) => get(systemPromptsAtom).defaultPromptId);
export const selectedSystemPromptAtom = atom((get) =>
  get(systemPromptsAtom).prompts.find(({ id }) => id === get(selectedSystemPromptIdAtom)),
);
export const promptSidebarOpenAtom = atom(false);

// Settings of conversations, and their defaults

/** The number of previous rounds that are sent. */
export const CONTEXT_LENGTHS = [0, 5, 10, 15, 20, "infinite"] as const;
export type ContextLength = (typeof CONTEXT_LENGTHS)[number];

export const chatContextLengthAtom = storedAtom<ContextLength>(
  "velmora-context-length",
  "infinite",
  isOneOf<ContextLength>(...CONTEXT_LENGTHS),
);
export const chatThinkingEnabledAtom = storedAtom("velmora-thinking-enabled", false, isBoolean);

export const chatModelByConversationAtom = atom(new Map<string, ModelChoice | null>());
export const chatContextLengthByConversationAtom = atom(new Map<string, ContextLength>());
export const chatThinkingByConversationAtom = atom(new Map<string, boolean>());
export const chatSideBySideByConversationAtom = atom(new Map<string, boolean>());
export const chatSystemPromptByConversationAtom = atom(new Map<string, string>());
