// What the messages of a conversation can do beyond being read. The view provides it; elsewhere, for instance where
// another session's messages are shown inside a card, nothing is offered.
import { createContext, use } from "react";
import type { MessageParts } from "../../rules/message-parts.ts";

export interface ConversationActions {
  /** The session whose messages these are. */
  sessionId?: string;
  retry?(errorUuid?: string): void;
  retryInNewSession?(): void;
  compact?(): void;
  /** For a workspace whose folder is gone: choose another, or make an empty one in its place. */
  relinkProjectRoot?(): void;
  restoreProjectRoot?(): void;
  fork?(messageUuid: string): void;
  rewind?(messageUuid: string): void;
  /** Puts a specialist's name into the composer. */
  mention?(agentId: string, name: string): void;
  /** Rejects with a sentence for the editor. */
  resend?(messageUuid: string, edited: MessageParts): Promise<void>;
}

const ConversationActionsContext = createContext<ConversationActions>({});

export const ConversationActionsProvider = ConversationActionsContext.Provider;
export const useConversationActions = () => use(ConversationActionsContext);
