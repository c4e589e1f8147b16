// Simulates WeChat's iLink API for a bot.
import { createCipheriv, randomBytes } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { Call, Ground } from "./platform.ts";

export const WECHAT_OWNER = "lin@im.wechat";
export const WECHAT_LOGIN = {
  botToken: "wechat-bot-key-9e47",
  ilinkBotId: "bot@im.bot",
  baseUrl: "",
  ilinkUserId: WECHAT_OWNER,
};

type Scan = "wait" | "scaned" | "confirmed" | "expired";

export class WeChatPlatform {
  readonly sent: { chatId: string; text: string }[] = [];
  /** What the person does with the login code. */
  scan: Scan = "wait";
  readonly #ground: Ground;
  /** All messages that were ever sent. The cursor is an index in this list. */
  readonly #messages: object[] = [];

  constructor(ground: Ground) {
    this.#ground = ground;
  }

  say(text: string, sender?: { from?: string; id?: number; at?: number }): void {
    this.send([{ type: 1, text_item: { text } }], sender);
  }

  send(items: object[], { from = WECHAT_OWNER, id = this.#messages.length + 1, at = Date.now() } = {}): void {
    const fixed = { message_type: 1, message_state: 2, context_token: "context", create_time_ms: at };
    this.#messages.push({ ...fixed, message_id: id, from_user_id: from, item_list: items });
  }

  /** Returns the `media` of an item. The data is encrypted like on the real platform. */
  upload(data: Uint8Array): object {
    const key = randomBytes(16);
    const cipher = createCipheriv("aes-128-ecb", key, null);
    const name = `media/${this.#ground.files.size}`;
    this.#ground.files.set(name, Buffer.concat([cipher.update(data), cipher.final()]));
    return { encrypt_query_param: name, aes_key: key.toString("base64") };
  }

  shown(chatId = WECHAT_OWNER): string[] {
    return this.sent.filter((message) => message.chatId === chatId).map(({ text }) => text);
  }

  async answer({ route, body, query, headers, response }: Call): Promise<unknown> {
    /** The platform keeps a request open until something has happened. */
    const until = async (holds: () => boolean) => {
      do await pause(10);
      while (!holds() && !response.destroyed);
    };
    const isSignedIn = headers.authorization === `Bearer ${WECHAT_LOGIN.botToken}`;
    switch (route) {
      case "GET /ilink/bot/get_bot_qrcode":
        return { qrcode: "code", qrcode_img_content: `${this.#ground.origin}/scan` };
      case "GET /ilink/bot/get_qrcode_status": {
        await until(() => this.scan !== "wait");
        const { botToken, ilinkBotId, ilinkUserId } = WECHAT_LOGIN;
        const status = this.scan;
        if (status === "scaned") this.scan = "wait";
        return {
          status,
          ...(status === "confirmed" && { bot_token: botToken, ilink_bot_id: ilinkBotId, ilink_user_id: ilinkUserId }),
        };
      }
      case "POST /ilink/bot/getupdates": {
        if (!isSignedIn) return 401;
        const known = Number(body.get_updates_buf);
        await until(() => this.#messages.length > known);
        return { ret: 0, msgs: this.#messages.slice(known), get_updates_buf: String(this.#messages.length) };
      }
      case "POST /ilink/bot/sendmessage":
        if (!isSignedIn || body.msg.context_token !== "context") return { ret: -2 };
        this.sent.push({ chatId: body.msg.to_user_id, text: body.msg.item_list[0].text_item.text });
        return {};
      case "GET /c2c/download":
        return this.#ground.files.get(query.get("encrypted_query_param")!);
      default:
        return undefined;
    }
  }
}
