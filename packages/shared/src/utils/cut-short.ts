// An answer that reached the model's length limit. The pages, the phone and the chats all say so, since it looks whole.
import type { SDKMessage } from "../types/agent-message.ts";

export const CUT_SHORT = "到了模型的长度上限，没有写完";

export const isCutShort = (message: SDKMessage | undefined): boolean =>
  message?.type === "result" && message.subtype === "max_tokens";

/** Whether the last run of these messages has ended so. */
export const endsCutShort = (messages: readonly SDKMessage[]): boolean =>
  isCutShort(messages.findLast(({ type }) => type === "result"));
