// WeChat's iLink API, for one bot that is signed in.
import { randomBytes } from "node:crypto";
import {
  WECHAT_CLIENT_HEADERS,
  WECHAT_MESSAGE_STATE,
  WECHAT_MESSAGE_TYPE,
} from "@velmora/shared/config/wechat-protocol.ts";
import type { WeChatCredentials } from "@velmora/shared/types/chat-bridges.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { failureOf, getBotOrigin, postJson, RefusalError } from "./platform-requests.ts";
import type { WeChatFileItem, WeChatImageItem } from "./wechat-media.ts";

/** The platform keeps a "getupdates" request open for 40 seconds. */
const TIMEOUTS_MS = { getupdates: 45_000, sendmessage: 15_000, getconfig: 10_000, sendtyping: 10_000 };
const CHANNEL_VERSION = "1.0.0";

export interface WeChatItem {
  type?: number;
  text_item?: { text?: string };
  image_item?: WeChatImageItem;
  file_item?: WeChatFileItem;
  /** The message that this one quotes. Newer phones name only its id. */
  ref_msg?: { title?: string; message_item?: WeChatItem; svr_id?: string | number };
}

export interface WeChatMessage {
  /** A text if it is too large for JavaScript's numbers, as on the real platform. */
  message_id?: string | number;
  /** The sender. This is also the id of the chat. */
  from_user_id?: string;
  message_type?: number;
  message_state?: number;
  item_list?: WeChatItem[];
  /** When it was written, in epoch milliseconds. */
  create_time_ms?: number | string;
  /** Must be sent back with the replies. */
  context_token?: string;
}

export interface WeChatUpdates {
  ret?: number;
  errcode?: number;
  errmsg?: string;
  get_updates_buf?: string;
  msgs?: WeChatMessage[];
}

export class ILinkClient {
  readonly #credentials: WeChatCredentials;
  readonly #uin = generateWechatUIN();
  #lastSentAt = 0;

  /** `credentials` contain the decrypted token. */
  constructor(credentials: WeChatCredentials) {
    this.#credentials = credentials;
  }

  async getUpdates(cursor: string, signal?: AbortSignal): Promise<WeChatUpdates> {
    const body = { get_updates_buf: cursor, base_info: { channel_version: CHANNEL_VERSION } };
    return (await this.#call("getupdates", body, signal)) as WeChatUpdates;
  }

  /** Returns the message's id, or "" if the platform doesn't tell it. Fails with a `RefusalError` if it is refused. */
  async sendMessage(chatId: string, items: WeChatItem[], contextToken: string): Promise<string> {
    // Makes sure that two messages in the same millisecond get different ids.
    this.#lastSentAt = Math.max(Date.now(), this.#lastSentAt + 1);
    const msg = {
      from_user_id: this.#credentials.ilinkBotId,
      to_user_id: chatId,
      client_id: `velmora_${this.#lastSentAt}`,
      message_type: WECHAT_MESSAGE_TYPE.BOT,
      message_state: WECHAT_MESSAGE_STATE.FINISH,
      item_list: items,
      context_token: contextToken,
    };
    return readSentId(await this.#call("sendmessage", { msg, base_info: {} }));
  }

  getConfig(userId: string, contextToken: string): Promise<unknown> {
    return this.#call("getconfig", { ilink_user_id: userId, context_token: contextToken, base_info: {} });
  }

  async sendTyping(userId: string, typingTicket: string, status: number): Promise<void> {
    await this.#call("sendtyping", { ilink_user_id: userId, typing_ticket: typingTicket, status, base_info: {} });
  }

  async #call(name: keyof typeof TIMEOUTS_MS, body: object, signal?: AbortSignal): Promise<unknown> {
    if (signal?.aborted) throw new Error("Request aborted");
    const { baseUrl, botToken } = this.#credentials;
    const response = await postJson(`${baseUrl || getBotOrigin("wechat")}/ilink/bot/${name}`, body, {
      headers: {
        ...WECHAT_CLIENT_HEADERS,
        AuthorizationType: "ilink_bot_token",
        Authorization: `Bearer ${botToken}`,
        "X-WECHAT-UIN": this.#uin,
      },
      timeoutMs: TIMEOUTS_MS[name],
      signal,
    });
    if (!response.ok) throw failureOf(response.status, `: ${await response.text()}`);
    // The types don't know the last argument yet.
    return JSON.parse(await response.text(), keepDigits as (key: string, value: unknown) => unknown);
  }
}

/** Messages have ids above 2^53. As numbers they would be rounded, and several messages would have the same one. */
function keepDigits(_key: string, value: unknown, { source }: { source?: string }): unknown {
  return Number.isInteger(value) && !Number.isSafeInteger(value) ? source : value;
}

function generateWechatUIN(): string {
  return Buffer.from(String(randomBytes(4).readUInt32LE())).toString("base64");
}

/** Fails if the platform has refused the message, which it also does with status 200. */
function readSentId(answer: unknown): string {
  if (!isRecord(answer)) throw new Error("微信 iLink sendmessage 返回了无效响应");
  const fields = ["ret", "errcode"].filter((field) => answer[field] !== undefined);
  const invalid = fields.find((field) => !Number.isInteger(answer[field]));
  if (invalid) throw new Error(`微信 iLink sendmessage 返回了无效${invalid}`);
  const failed = fields.find((field) => answer[field] !== 0);
  if (failed) throw new RefusalError(`微信 iLink sendmessage 失败: ${failed}=${answer[failed]}`);
  return String(answer.message_id ?? "");
}
