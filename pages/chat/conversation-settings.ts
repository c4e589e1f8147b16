// The settings of the conversation that is shown. Without a setting of its own, a conversation uses the default, even
// if that changes later.
import { type Atom, atom, type Getter, type PrimitiveAtom, useAtomValue, useSetAtom } from "jotai";
import { createContext, createElement, type ReactNode, use, useCallback } from "react";
import { selectedChatModelAtom } from "../state/chat.ts";
import { setMapKey } from "../state/collections.ts";
import {
  chatContextLengthAtom,
  chatContextLengthByConversationAtom,
  chatModelByConversationAtom,
  chatSideBySideByConversationAtom,
  chatSystemPromptByConversationAtom,
  chatThinkingByConversationAtom,
  chatThinkingEnabledAtom,
  selectedSystemPromptIdAtom,
} from "./cells.ts";

const ConversationContext = createContext<string | null>(null);

export function ConversationProvider({ conversationId, children }: { conversationId: string; children: ReactNode }) {
  return createElement(ConversationContext, { value: conversationId }, children);
}

export const useOptionalConversationId = () => use(ConversationContext) || null;

export function useConversationId(): string {
  const id = useOptionalConversationId();
  if (!id) throw new Error("useConversationId 必须在 ConversationProvider 内使用");
  return id;
}

interface Setting<Value> {
  own: PrimitiveAtom<Map<string, Value>>;
  fallback: Atom<Value>;
}

const MODEL = { own: chatModelByConversationAtom, fallback: selectedChatModelAtom };
const CONTEXT_LENGTH = { own: chatContextLengthByConversationAtom, fallback: chatContextLengthAtom };
const THINKING = { own: chatThinkingByConversationAtom, fallback: chatThinkingEnabledAtom };
const SIDE_BY_SIDE = { own: chatSideBySideByConversationAtom, fallback: atom(false) };
const PROMPT = { own: chatSystemPromptByConversationAtom, fallback: selectedSystemPromptIdAtom };

/** Returns the settings with which a message is sent. */
export function readConversationSettings(get: Getter, id: string) {
  const read = <Value>({ own, fallback }: Setting<Value>) => get(own).get(id) ?? get(fallback);
  return { model: read(MODEL), contextLength: read(CONTEXT_LENGTH), thinking: read(THINKING), promptId: read(PROMPT) };
}

/** An update function receives the conversation's own value, not the default. */
function useSetting<Value>({ own, fallback }: Setting<Value>, id: string) {
  const [value, usual] = [useAtomValue(own).get(id), useAtomValue(fallback)];
  const setOwn = useSetAtom(own);
  const setValue = useCallback(
    (update: Value | ((own: Value | undefined) => Value)) =>
      setOwn((all) => setMapKey(all, id, update instanceof Function ? update(all.get(id)) : update)),
    [setOwn, id],
  );
  return [value ?? usual, setValue] as const;
}

export const useConversationModel = () => useSetting(MODEL, useConversationId());
export const useConversationContextLength = () => useSetting(CONTEXT_LENGTH, useConversationId());
export const useConversationThinkingEnabled = () => useSetting(THINKING, useConversationId());
export const useConversationSideBySide = () => useSetting(SIDE_BY_SIDE, useConversationId());
export const useConversationSystemPromptId = () => useSetting(PROMPT, useConversationId());

export function useOptionalConversationModel() {
  const id = useOptionalConversationId();
  const setting = useSetting(MODEL, id ?? "");
  return id ? setting : ([null, undefined] as const);
}
