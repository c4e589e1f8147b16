// A plain chat: its header, its messages and its input, with the prompts in a sidebar.
import { useAtom, useAtomValue, useStore } from "jotai";
import { CircleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import {
  clearActiveConversationTarget,
  parseConversationTargetEvent,
  setActiveConversationTarget,
} from "../conversation/conversation-target.ts";
import { removeMapKey } from "../state/collections.ts";
import { IconButton } from "../ui/icon-button.tsx";
import { useWindowEvent } from "../ui/window-event.ts";
import { chatReloadCounterAtom, chatStreamErrorsAtom } from "./cells.ts";
import { ChatHeader } from "./chat-header.tsx";
import { ChatInput } from "./chat-input.tsx";
import { ChatMessageList } from "./chat-message-list.tsx";
import { ConversationProvider, useConversationId, useConversationModel } from "./conversation-settings.ts";
import { AgentRecommendBanner } from "./move-to-agent.tsx";
import { createOpenChat, type OpenChat } from "./open-chat.ts";
import { SystemPromptSidebar } from "./system-prompt-sidebar.tsx";

export function ChatConversationView({ conversationId }: { conversationId: string }) {
  return (
    <ConversationProvider conversationId={conversationId}>
      <ChatView key={conversationId} />
    </ConversationProvider>
  );
}

export function ChatTabPage({ sessionId }: { sessionId: string }) {
  return <ChatConversationView conversationId={sessionId} />;
}

function ChatView() {
  const chat = useOpenChat(useConversationId());
  const conversation = useAtomValue(chat.metaAtom);
  const [, setModel] = useConversationModel();
  const { channelId, modelId } = conversation ?? {};
  useEffect(() => {
    if (channelId && modelId) setModel({ channelId, modelId });
  }, [channelId, modelId, setModel]);
  useWindowEvent("velmora:stop-generation", (event) => {
    const target = parseConversationTargetEvent(event);
    if (target?.kind === "chat" && target.sessionId === chat.id) chat.stop();
  });

  const takeCommands = () => setActiveConversationTarget({ kind: "chat", sessionId: chat.id });
  return (
    <div
      data-chat=""
      className="@container/chat relative flex h-full overflow-clip"
      onFocusCapture={takeCommands}
      onPointerDownCapture={takeCommands}
    >
      <div className="flex min-w-0 flex-1 flex-col">
        {conversation && <ChatHeader conversation={conversation} />}
        <div className="mx-auto flex min-h-0 w-full max-w-6xl flex-1 flex-col">
          <ChatMessageList chat={chat} />
          <ErrorBar chat={chat} />
          <AgentRecommendBanner chat={chat} />
          <ChatInput chat={chat} />
        </div>
      </div>
      <SystemPromptSidebar />
    </div>
  );
}

function useOpenChat(id: string): OpenChat {
  const store = useStore();
  const [chat] = useState(() => createOpenChat(store, id));
  const ends = useAtomValue(chatReloadCounterAtom).get(id);
  // biome-ignore lint/correctness/useExhaustiveDependencies: there are new messages after each reply
  useEffect(() => void chat.loadRecent(), [chat, ends]);
  useEffect(() => void chat.files.showEarlier(), [chat]);
  useEffect(() => () => clearActiveConversationTarget({ kind: "chat", sessionId: id }), [id]);
  return chat;
}

/** Shows a failure that isn't told by the answer itself. */
function ErrorBar({ chat: { id, shownAtom } }: { chat: OpenChat }) {
  const [errors, setErrors] = useAtom(chatStreamErrorsAtom);
  const answer = useAtomValue(shownAtom).messages.at(-1);
  const error = errors.get(id);
  if (error === undefined || answer?.error === error) return null;
  return (
    <div role="alert" className="mx-3 mb-2 flex gap-2 rounded-lg bg-danger/10 py-1 pr-1 pl-3 text-danger text-sm">
      <CircleAlert aria-hidden className="mt-1.5 size-4 shrink-0" />
      <p className="wrap-anywhere my-1 max-h-20 min-w-0 flex-1 overflow-y-auto">{error}</p>
      <IconButton label="关闭错误提示" icon={X} onClick={() => setErrors((all) => removeMapKey(all, id))} />
    </div>
  );
}
