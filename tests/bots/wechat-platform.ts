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

type Scan =
  | "wait"
  | "scaned"
  | "confirmed"
  | "expired"
  | "need_verifycode"
  | "verify_code_blocked"
  | "scaned_but_redirect"
  | "binded_redirect";

/** The real ids are too large for JavaScript's numbers, too. */
const ID_BEFORE_FIRST = 7_300_000_000_000_000_000n;

export class WeChatPlatform {
  readonly sent: { chatId: string; text: string; id: bigint }[] = [];
  /** What the person does with the login code. */
  scan: Scan = "wait";
  /** What the phone shows while `scan` is "need_verifycode". */
  digits = "";
  /** The host that has the login, while `scan` is "scaned_but_redirect". */
  redirectHost = "";
  /** When the state of the login was asked for. */
  readonly scanAskedAt: number[] = [];
  /** While this is true, no reply is taken. It ends with the person's next message. */
  isBlocked = false;
  /** How many replies a message can get. */
  maxReplies = 10;
  /** How many replies were refused. */
  refusals = 0;
  readonly #ground: Ground;
  /** How many replies each message has got, by its token. */
  readonly #replies = new Map<string, number>();
  #lastId = ID_BEFORE_FIRST;
  /** All messages that were ever sent. The cursor is an index in this list. */
  readonly #messages: object[] = [];

  constructor(ground: Ground) {
    this.#ground = ground;
  }

  /** Returns the id of the message. A `quote` is what the phone says of the quoted message. */
  say(text: string, { quote, ...sender }: { from?: string; id?: bigint; at?: number; quote?: object } = {}): bigint {
    return this.send([{ type: 1, text_item: { text }, ref_msg: quote }], sender);
  }

  send(items: object[], { from = WECHAT_OWNER, id = ++this.#lastId, at = Date.now() } = {}): bigint {
    const token = `context-${this.#replies.size}`;
    this.#replies.set(token, 0);
    this.isBlocked = false;
    const fixed = { message_type: 1, message_state: 2, context_token: token, create_time_ms: at };
    this.#messages.push({ ...fixed, message_id: inJson(id), from_user_id: from, item_list: items });
    return id;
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
    // Without a version, the phone only asks its person to upgrade.
    if (route.includes("/ilink/") && !(Number(headers["ilink-app-clientversion"]) > 1)) return 426;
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
        this.scanAskedAt.push(Date.now());
        await until(() => this.scan !== "wait");
        const { botToken, ilinkBotId, ilinkUserId } = WECHAT_LOGIN;
        const isRight = this.scan === "need_verifycode" && query.get("verify_code") === this.digits;
        const status = isRight ? "scaned" : this.scan;
        if (status === "scaned") this.scan = "wait";
        return {
          status,
          ...(status === "scaned_but_redirect" && { redirect_host: this.redirectHost }),
          ...(status === "confirmed" && { bot_token: botToken, ilink_bot_id: ilinkBotId, ilink_user_id: ilinkUserId }),
        };
      }
      case "POST /ilink/bot/getupdates": {
        if (!isSignedIn) return 401;
        const known = Number(body.get_updates_buf);
        await until(() => this.#messages.length > known);
        return { ret: 0, msgs: this.#messages.slice(known), get_updates_buf: String(this.#messages.length) };
      }
      case "POST /ilink/bot/sendmessage": {
        const { context_token: token, to_user_id: chatId, item_list: items } = body.msg;
        const replies = this.#replies.get(token) ?? this.maxReplies;
        if (!isSignedIn || this.isBlocked || replies >= this.maxReplies) {
          this.refusals++;
          this.isBlocked = true;
          return { ret: -2, errmsg: "prepare failed" };
        }
        this.#replies.set(token, replies + 1);
        const id = ++this.#lastId;
        this.sent.push({ chatId, text: items[0].text_item.text, id });
        return { message_id: inJson(id) };
      }
      case "GET /c2c/download":
        return this.#ground.files.get(query.get("encrypted_query_param")!);
      default:
        return undefined;
    }
  }
}

/** Written as a number, with all its digits. */
export function inJson(id: bigint): unknown {
  const { rawJSON } = JSON as unknown as { rawJSON(text: string): unknown };
  return rawJSON(String(id));
}
