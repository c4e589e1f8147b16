// Reads the page's records of conversations, and changes their context dividers.
import type { Store } from "jotai/vanilla";
import { conversationsAtom } from "../state/chat.ts";

export const findConversation = (store: Store, id: string) =>
  store.get(conversationsAtom).find((meta) => meta.id === id);

// Dividers

export const readDividers = (store: Store, id: string) => findConversation(store, id)?.contextDividers ?? [];

export async function storeDividers(id: string, contextDividers: string[]): Promise<void> {
  try {
    await pageBridge.updateContextDividers(id, contextDividers);
  } catch (error) {
    console.error("[ChatView] 保存分隔线失败:", error);
  }
}

/**
 * Adds or removes a divider after the last message. The id is loaded from the core, because the page may only have a
 * provisional one.
 */
export async function toggleLastDivider(store: Store, id: string): Promise<void> {
  try {
    const [last] = (await pageBridge.getRecentMessages(id, 1)).messages;
    if (!last) return;
    const dividers = readDividers(store, id);
    const others = dividers.filter((divider) => divider !== last.id);
    await storeDividers(id, others.length < dividers.length ? others : [...others, last.id]);
  } catch (error) {
    console.error("[ChatView] 清除上下文失败:", error);
  }
}
