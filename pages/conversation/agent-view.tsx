import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { ArrowUp } from "lucide-react";
import { type FormEvent, type KeyboardEvent, useEffect, useEffectEvent, useState } from "react";
import { getIpcErrorMessage } from "../shell/rules/errors.ts";
import { describeContentBlock, stripContextBlocks } from "../shell/rules/session-outline.ts";
import { setMember } from "../shell/state/collections.ts";
import { pendingAutoSendAtomFamily } from "../shell/state/composer.ts";
import { sessionAgentMessagesAtomFamily } from "../shell/state/messages.ts";
import { defaultAgentChannelIdAtom, defaultAgentModelIdAtom } from "../shell/state/models.ts";
import { sessionRunningAtomFamily, sessionSendCounterAtom } from "../shell/state/run-state.ts";
import { draftSessionIdsAtom } from "../shell/state/sessions.ts";
import { Button } from "../ui/button.tsx";
import { TextArea } from "../ui/text-field.tsx";

/** A plain conversation: the messages as text, a field and a button. */
export function AgentView({ sessionId }: { sessionId: string }) {
  const live = useAtomValue(sessionAgentMessagesAtomFamily(sessionId));
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  const channelId = useAtomValue(defaultAgentChannelIdAtom);
  const modelId = useAtomValue(defaultAgentModelIdAtom) ?? undefined;
  const setDrafts = useSetAtom(draftSessionIdsAtom);
  const stored = useStoredMessages(sessionId);
  const [text, setText] = useState("");
  const [failure, setFailure] = useState("");

  const messages = [...stored, ...live.filter((message) => !stored.some((known) => known.uuid === message.uuid))];

  const sendText = (userMessage: string, additionalDirectories?: string[]) => {
    if (!channelId) return;
    setFailure("");
    setDrafts((drafts) => setMember(drafts, sessionId, false));
    pageBridge
      .sendAgentMessage({ sessionId, userMessage, channelId, modelId, additionalDirectories, startedAt: Date.now() })
      .catch((error) => setFailure(getIpcErrorMessage(error, "没有交代成功，请再试一次")));
  };
  const send = (event?: FormEvent) => {
    event?.preventDefault();
    if (!text.trim() || running || !channelId) return;
    setText("");
    sendText(text.trim());
  };
  const store = useStore();
  const handedOverCell = pendingAutoSendAtomFamily(sessionId);
  const hasHandedOver = useAtomValue(handedOverCell) !== null;
  const sendHandedOver = useEffectEvent(() => {
    const pending = store.get(handedOverCell);
    store.set(handedOverCell, null);
    if (pending) sendText(pending.message, pending.additionalDirectories);
  });
  useEffect(() => {
    if (hasHandedOver && channelId) sendHandedOver();
  }, [hasHandedOver, channelId]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send();
  };
  return (
    <div className="flex h-full flex-col">
      <div className="flex-1 overflow-y-auto py-8">
        <div className="mx-auto flex min-h-full max-w-3xl flex-col gap-5 px-6">
          {messages.length === 0 && <p className="m-auto text-ink-soft text-xl">今天从哪件事开始？</p>}
          {messages.map((message, index) => (
            <Message key={message.uuid ?? index} message={message} />
          ))}
          {failure && <p role="alert">{failure}</p>}
        </div>
      </div>
      <form onSubmit={send} className="relative mx-auto w-full max-w-3xl px-6 pb-6">
        <TextArea
          aria-label="交代工作"
          placeholder="交代一项工作，按 Enter 发送"
          className="min-h-24 resize-none rounded-lg p-4 pr-14"
          autoFocus
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <Button
          type="submit"
          size="icon-sm"
          className="absolute right-9 bottom-9.5"
          aria-label="交代工作"
          disabled={!text.trim() || running}
        >
          <ArrowUp />
        </Button>
      </form>
    </div>
  );
}

function useStoredMessages(sessionId: string): SDKMessage[] {
  const version = useAtomValue(sessionSendCounterAtom).get(sessionId);
  const [messages, setMessages] = useState<SDKMessage[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version means new messages
  useEffect(() => {
    let isWanted = true;
    pageBridge
      .getAgentSessionSDKMessages(sessionId)
      .then((loaded) => isWanted && setMessages(loaded))
      .catch((error) => console.error("[AgentView] 读取消息失败:", error));
    return () => {
      isWanted = false;
    };
  }, [sessionId, version]);
  return messages;
}

function Message({ message }: { message: SDKMessage }) {
  if (message.type !== "user" && message.type !== "assistant") return null;
  const { content } = message.message;
  const text = typeof content === "string" ? content : content.map(describeContentBlock).join("\n");
  const shown = stripContextBlocks(text);
  if (!shown) return null;
  const isUser = message.type === "user";
  return (
    <p
      className={`reading-text whitespace-pre-wrap break-words ${isUser ? "max-w-[80%] self-end rounded-lg bg-hover px-4 py-2" : ""}`}
    >
      {shown}
    </p>
  );
}
