// The actions for the messages of a conversation. They are provided by the session's view. Elsewhere, for instance in a
// card that shows another session's messages, there are none.
import { createContext, use } from "react";
import type { MessageParts } from "../../rules/message-parts.ts";

export interface ConversationActions {
  /** The session to which the messages belong. */
  sessionId?: string;
  retry?(errorUuid?: string): void;
  retryInNewSession?(): void;
  compact?(): void;
  /** For a workspace whose folder is missing: choose another folder, or create an empty one in its place. */
  relinkProjectRoot?(): void;
  restoreProjectRoot?(): void;
  fork?(messageUuid: string): void;
  rewind?(messageUuid: string): void;
  /** Inserts a mention of the specialist into the composer. */
  mention?(agentId: string, name: string): void;
  /** Rejects with a message that the editor can show. */
  resend?(messageUuid: string, edited: MessageParts): Promise<void>;
}

const ConversationActionsContext = createContext<ConversationActions>({});

export const ConversationActionsProvider = ConversationActionsContext.Provider;
export const useConversationActions = () => use(ConversationActionsContext);
