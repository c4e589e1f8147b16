// The state and actions of one conversation while it is shown. The functions never change, so that rows aren't rendered
// again because of them.
import type { AttachmentRecord, ConversationMessage } from "@velmora/shared/types/chat.ts";
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { splitLeadingQuotes } from "../rules/selection-quotes.ts";
import { batch } from "../state/batch.ts";
import { steadyAtom } from "../state/cells.ts";
import { chatDraftsAtom, conversationsAtom, replaceChatDraftAtom } from "../state/chat.ts";
import { removeMapKey, sameList, setMapKey } from "../state/collections.ts";
import { busyConversationIdsAtom, chatStreamsAtom, updateChatStreamAtom } from "./cells.ts";
import type { NewChatFile } from "./chat-files.ts";
import { readDividers, storeDividers, toggleLastDivider } from "./conversation-records.ts";
import { createPendingFiles } from "./pending-files.ts";
import { canSendInChat, type OutgoingChatMessage, sendChatMessage, stopChatReply } from "./send-chat-message.ts";
import { joinLoadedMessages, type ShownMessages } from "./shown-messages.ts";

const RECENT_MESSAGES = 10;

export interface InlineEditSubmission {
  content: string;
  keepExistingAttachments: AttachmentRecord[];
  newAttachments: NewChatFile[];
}

export type OpenChat = ReturnType<typeof createOpenChat>;

export function createOpenChat(store: Store, id: string) {
  const shownAtom = atom<ShownMessages>({ messages: [], hasMore: false });
  const isLoadedAtom = atom(false);
  const isLoadingMoreAtom = atom(false);
  const editingIdAtom = atom<string | null>(null);
  const metaAtom = atom((get) => get(conversationsAtom).find((meta) => meta.id === id));
  const files = createPendingFiles(store, id);
  /** The content of the edit form when the core refused it. It isn't in a cell, because it contains file data. */
  let refusedEdit: InlineEditSubmission | undefined;

  const isBusy = () => store.get(busyConversationIdsAtom).has(id);
  const show = (loaded: ShownMessages) => store.set(shownAtom, (shown) => joinLoadedMessages(shown, loaded, isBusy()));

  /** Replaces the live reply with the stored one in a single update, so that the page never shows both or neither. */
  async function loadRecent(): Promise<void> {
    const wasBusy = isBusy();
    try {
      const recent = await pageBridge.getRecentMessages(id, RECENT_MESSAGES);
      batch(store, (_get, set) => {
        set(shownAtom, (shown) => joinLoadedMessages(shown, recent, isBusy()));
        if (wasBusy || isBusy()) return;
        // After a reload of the page, the core may still be writing a reply that the page doesn't know yet.
        const { reply } = recent;
        set(chatStreamsAtom, (streams) =>
          reply ? setMapKey(streams, id, { ...reply, streaming: !reply.stopping }) : removeMapKey(streams, id),
        );
      });
    } catch (error) {
      console.error("[ChatView] 加载消息失败:", error);
    }
    store.set(isLoadedAtom, true);
  }

  async function loadAll(): Promise<void> {
    store.set(isLoadingMoreAtom, true);
    try {
      show({ messages: await pageBridge.getConversationMessages(id), hasMore: false });
    } catch (error) {
      console.error("[ChatView] 加载更早的消息失败:", error);
    }
    store.set(isLoadingMoreAtom, false);
  }

  /** Also true for a text that isn't rendered yet, because Enter may be pressed directly after pasting. */
  const canSendDraft = () =>
    canSendInChat(store, id) && (store.get(chatDraftsAtom).has(id) || store.get(files.listAtom).length > 0);

  function send(outgoing: Omit<OutgoingChatMessage, "onSent">): Promise<boolean> {
    const before = ({ messages }: ShownMessages) => {
      const position = messages.findIndex((message) => message.id === outgoing.replaceFromMessageId);
      return position < 0 ? messages : messages.slice(0, position);
    };
    return sendChatMessage(store, id, {
      ...outgoing,
      onSent: (message) => store.set(shownAtom, (now) => ({ ...now, messages: [...before(now), message] })),
    });
  }

  /** Sends an edited message that replaces the old one. If the core refuses, the old messages are shown again. */
  async function replace(message: ConversationMessage, edit: InlineEditSubmission): Promise<boolean> {
    const isStored = await send({
      text: edit.content,
      keptAttachments: edit.keepExistingAttachments,
      newFiles: edit.newAttachments,
      replaceFromMessageId: message.id,
    });
    if (!isStored && !store.get(shownAtom).messages.some((shown) => shown.id === message.id)) await loadAll();
    return isStored;
  }

  function edit(messageId: string | null, refused?: InlineEditSubmission): void {
    refusedEdit = refused;
    store.set(editingIdAtom, messageId);
  }

  return {
    id,
    shownAtom,
    isLoadedAtom,
    isLoadingMoreAtom,
    editingIdAtom,
    metaAtom,
    dividersAtom: steadyAtom((get) => get(metaAtom)?.contextDividers ?? [], sameList),
    streamAtom: atom((get) => get(chatStreamsAtom).get(id)),
    /** The tool calls of the reply in progress, or else of the last one. */
    lastActivitiesAtom: atom((get) => (get(chatStreamsAtom).get(id) ?? get(shownAtom).messages.at(-1))?.toolActivities),
    files,
    loadRecent,
    async loadEarlier() {
      if (store.get(shownAtom).hasMore && !store.get(isLoadingMoreAtom)) await loadAll();
    },

    canSendDraft,
    /** If the core refuses the message, it is returned to the input. */
    async sendDraft() {
      if (!canSendDraft()) return;
      const text = trimMessage(store.get(chatDraftsAtom).get(id) ?? "");
      const newFiles = files.take();
      store.set(replaceChatDraftAtom, id, "");
      if (await send({ text, newFiles })) return;
      files.add(await newFiles);
      const typedSince = store.get(chatDraftsAtom).get(id);
      store.set(replaceChatDraftAtom, id, [text, typedSince].filter(Boolean).join("\n\n"));
    },
    stop: () => stopChatReply(store, id),
    async resend(message: ConversationMessage) {
      if (!canSendInChat(store, id)) return;
      const { content, attachments = [] } = message;
      edit(null);
      await replace(message, { content, keepExistingAttachments: attachments, newAttachments: [] });
    },

    startEdit: (message: ConversationMessage) => void (isBusy() || edit(message.id)),
    cancelEdit: () => edit(null),
    getRefusedEdit: () => refusedEdit,
    async submitEdit(message: ConversationMessage, submission: InlineEditSubmission) {
      if (!canSendInChat(store, id)) return;
      edit(null);
      const { blocks } = splitLeadingQuotes(message.content);
      const isStored = await replace(message, { ...submission, content: blocks + submission.content });
      if (!isStored) edit(message.id, submission);
    },

    async deleteMessage(messageId: string) {
      try {
        const remaining = await pageBridge.deleteMessage(id, messageId);
        store.set(shownAtom, ({ messages, hasMore }) => ({
          messages: messages.filter((message) => message.id !== messageId),
          hasMore,
        }));
        // Shows a full page of messages again, because with only a few the person couldn't scroll up to load earlier
        // ones.
        show({ messages: remaining.slice(-RECENT_MESSAGES), hasMore: remaining.length > RECENT_MESSAGES });
        if (store.get(editingIdAtom) === messageId) edit(null);
        const dividers = readDividers(store, id);
        const left = dividers.filter((divider) => remaining.some((message) => message.id === divider));
        if (left.length < dividers.length) await storeDividers(id, left);
      } catch (error) {
        console.error("[ChatView] 删除消息失败:", error);
        toast.error("消息没能删除", { description: getIpcErrorMessage(error, "请稍后再试") });
      }
    },

    /** While a reply is in progress, the divider is added after it. */
    clearContext() {
      if (isBusy()) store.set(updateChatStreamAtom, id, ({ clearsContext }) => ({ clearsContext: !clearsContext }));
      else void toggleLastDivider(store, id);
    },
    deleteDivider(messageId: string) {
      const others = readDividers(store, id).filter((divider) => divider !== messageId);
      void storeDividers(id, others);
    },
  };
}
