// Keeps the page's records of conversations in step with the core: their list and their dividers.
import type { Store } from "jotai/vanilla";
import { conversationsAtom, replaceConversationAtom } from "../state/chat.ts";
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
