// The functions of Feishu's API that the bots use. Each call fails if Feishu refuses it.
import type { FeishuCard } from "./message-cards.ts";

/** Where to send a message: to a chat, or as the reply to a message. */
export interface MessageTarget {
  chatId: string;
  replyToMessageId?: string;
}

export interface Mention {
  /** What stands in the text in place of the name. */
  key?: string;
  name?: string;
}

/** A message as Feishu keeps it. */
export interface StoredMessage {
  message_id?: string;
  msg_type?: string;
  /** Milliseconds. */
  create_time?: string;
  deleted?: boolean;
  sender?: { id?: string; sender_type?: string };
  body?: { content?: string };
  mentions?: Mention[];
}

export interface FeishuApi {
  getBotOpenId(): Promise<string | undefined>;
  /** Returns the new message's id. */
  sendMessage(target: MessageTarget, type: "text" | "interactive", content: object): Promise<string | undefined>;
  /** A card comes with its content, if Feishu gives it. */
  getMessage(messageId: string): Promise<StoredMessage | undefined>;
  /** Newest first. `endTime` is in seconds. */
  listMessages(chatId: string, pageSize: number, endTime?: number): Promise<StoredMessage[]>;
  /** Fails with a `DownloadTooLargeError` as soon as the limit is passed. */
  download(messageId: string, key: string, type: "image" | "file", signal: AbortSignal): Promise<Buffer>;

  /** Creates a card that can be changed later. Returns its id. */
  createCard(card: FeishuCard): Promise<string>;
  updateCard(cardId: string, card: FeishuCard, sequence: number): Promise<void>;

  getChat(chatId: string): Promise<{ name?: string; description?: string; user_count?: string }>;
  /** Returns the first hundred members. */
  listChatMembers(chatId: string): Promise<{ member_id?: string; name?: string }[]>;
  getUserName(openId: string): Promise<string | undefined>;
  /** Creates a private group for the bot and one person. Returns its id. */
  createGroup(name: string, openId: string): Promise<string>;
  renameGroup(chatId: string, name: string): Promise<void>;
}
