// The data of a task card: the state of the specialist's session, and its messages.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta, DelegationStatus } from "@velmora/shared/types/agent-session.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { useAtomValue } from "jotai";
import { useEffect, useRef, useState } from "react";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { sessionAgentMessagesAtomFamily } from "../../state/messages.ts";
import { keepKnownMessages } from "../messages/known-messages.ts";
import { useMergedMessages } from "../messages/merge-messages.ts";
import { getContentBlocks, getMessageText } from "../messages/message-text.ts";
import { findHandedTask } from "../messages/user-message-text.ts";

export const STATUS_LABELS: Record<DelegationStatus, string> = {
  running: "处理中",
  completed: "已完成",
  failed: "执行失败",
  cancelled: "已停止",
  interrupted: "已中断",
};

export interface TaskRecord {
  stored: SDKMessage[];
  live: SDKMessage[];
  /** The stored and the live messages as one list. */
  messages: SDKMessage[];
  /** The folder of the workspace's files. */
  filesPath?: string;
  loadError?: string;
}

const NO_MESSAGES: SDKMessage[] = [];

/**
 * Reads the messages again whenever the session's record changes, because the event for the end of a run doesn't
 * contain them.
 */
export function useTaskRecord(session: AgentSessionMeta, slug: string | undefined): TaskRecord {
  const { id, updatedAt, delegationStatus } = session;
  const [loaded, setLoaded] = useState<Omit<TaskRecord, "live" | "messages">>({ stored: NO_MESSAGES });
  // The page deletes a run's live messages when it ends. They are kept here until the stored ones have been read.
  const streamed = useAtomValue(sessionAgentMessagesAtomFamily(id));
  const kept = useRef(NO_MESSAGES);
  if (streamed.length > 0) kept.current = streamed;
  const live = kept.current;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed record means new messages
  useEffect(() => {
    let isWanted = true;
    Promise.all([pageBridge.getAgentSessionSDKMessages(id), slug && pageBridge.getWorkspaceFilesPath(slug)]).then(
      ([messages, filesPath]) => {
        if (!isWanted) return;
        kept.current = NO_MESSAGES;
        setLoaded(({ stored }) => ({ stored: keepKnownMessages(messages, stored), filesPath }));
      },
      (error) => isWanted && setLoaded((known) => ({ ...known, loadError: getIpcErrorMessage(error, "未知错误") })),
    );
    return () => {
      isWanted = false;
    };
  }, [id, updatedAt, delegationStatus, slug]);

  return { ...loaded, live, messages: useMergedMessages(loaded.stored, live) };
}

/** Returns the specialist's last text. */
export function findSpecialistReply(messages: readonly SDKMessage[]): string {
  for (const message of messages.toReversed()) {
    if (message.type !== "assistant") continue;
    const texts = contentTexts(getContentBlocks(message));
    if (texts.some((text) => text.trim())) return texts.join("\n");
  }
  return "";
}

export function findHandoff(messages: readonly SDKMessage[]): string | undefined {
  const first = messages.find((message) => message.type === "user");
  const content = first?.message.content;
  const text = typeof content === "string" ? content : first && getMessageText(first);
  return findHandedTask(text ?? "");
}
