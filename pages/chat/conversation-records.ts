// Keeps the page's records of conversations in step with the core: their list, their dividers and their first title.
import type { ChatTitleInput } from "@velmora/shared/types/chat.ts";
import type { Store } from "jotai/vanilla";
import { renameSessionTabs } from "../rules/tabs.ts";
import { conversationsAtom, replaceConversationAtom } from "../state/chat.ts";
import { tabsAtom } from "../state/tabs.ts";
import { areConversationsLoadedAtom } from "./cells.ts";

export async function reloadConversations(store: Store): Promise<void> {
  try {
    store.set(conversationsAtom, await pageBridge.listConversations());
  } catch (error) {
    console.error("[GlobalChatListeners] 刷新对话列表失败:", error);
  }
  store.set(areConversationsLoadedAtom, true);
}

export const findConversation = (store: Store, id: string) =>
  store.get(conversationsAtom).find((meta) => meta.id === id);

// Dividers

export const readDividers = (store: Store, id: string) => findConversation(store, id)?.contextDividers ?? [];

export async function storeDividers(store: Store, id: string, contextDividers: string[]): Promise<void> {
  try {
    store.set(replaceConversationAtom, await pageBridge.updateContextDividers(id, contextDividers));
  } catch (error) {
    console.error("[ChatView] 保存分隔线失败:", error);
  }
}

/**
 * Sets or removes a divider after the last message. Its id comes from the core: the page may only have a provisional
 * one.
 */
export async function toggleLastDivider(store: Store, id: string): Promise<void> {
  try {
    const [last] = (await pageBridge.getRecentMessages(id, 1)).messages;
    if (!last) return;
    const dividers = readDividers(store, id);
    const others = dividers.filter((divider) => divider !== last.id);
    await storeDividers(store, id, others.length < dividers.length ? others : [...others, last.id]);
  } catch (error) {
    console.error("[ChatView] 清除上下文失败:", error);
  }
}

// Titles

/** By conversation. Null once its title has been asked for. */
const titleRequests = new Map<string, ChatTitleInput | null>();

export function setPendingTitleRequest(conversationId: string, request: ChatTitleInput): void {
  if (titleRequests.get(conversationId) !== null) titleRequests.set(conversationId, request);
}

export async function generatePendingTitle(store: Store, conversationId: string): Promise<void> {
  const request = titleRequests.get(conversationId);
  if (!request) return;
  titleRequests.set(conversationId, null);
  console.log("[GlobalChatListeners] 开始生成标题:", conversationId);
  try {
    const title = await pageBridge.generateTitle(request);
    console.log("[GlobalChatListeners] 标题生成结果:", title);
    if (!title) return;
    const meta = await pageBridge.updateConversationTitle(conversationId, title);
    console.log("[GlobalChatListeners] 标题更新成功:", meta.title);
    store.set(replaceConversationAtom, meta);
    store.set(tabsAtom, (tabs) => renameSessionTabs(tabs, conversationId, title));
  } catch (error) {
    console.error("[GlobalChatListeners] 标题生成失败:", error);
  }
}
