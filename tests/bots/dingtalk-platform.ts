// Simulates DingTalk for a bot.
import type { WebSocket } from "ws";
import { type Call, type Ground, SocketPlatform } from "./platform.ts";

export const DINGTALK_APP = { clientId: "ding0123456789", clientSecret: "dingtalk-secret-81be" };
export const DINGTALK_TOKEN = "dingtalk-access-5d21";
export const DINGTALK_OWNER = "$:LWCP_v1:$lin";
/** Part of the URL of every webhook. */
export const WEBHOOK_KEY = "hook-key-c04e";

export class DingTalkPlatform extends SocketPlatform {
  readonly sent: { chatId: string; text: string }[] = [];
  /** The ids of the messages that the bot has confirmed. */
  readonly acknowledged: string[] = [];
  /** How many replies were refused. */
  refusals = 0;
  /** The webhooks of this and of all earlier messages have expired. */
  #expiredId = 0;
  readonly #ground: Ground;
  #lastId = 0;

  constructor(ground: Ground) {
    super();
    this.#ground = ground;
  }

  override join(socket: WebSocket): void {
    super.join(socket);
    socket.on("message", (frame) => this.acknowledged.push(JSON.parse(String(frame)).headers.messageId));
  }

  say(content: string, sender?: { from?: string; chatId?: string }): string {
    return this.send({ msgtype: "text", text: { content } }, sender);
  }

  /** Afterwards a reply needs the webhook of a new message. */
  expireWebhooks(): void {
    this.#expiredId = this.#lastId;
  }

  /** Returns the id of the message. */
  send(fields: object, { from = DINGTALK_OWNER, chatId = "direct" } = {}): string {
    const messageId = `m${++this.#lastId}`;
    const sessionWebhook = `${this.#ground.origin}/robot/sendBySession?session=${WEBHOOK_KEY}&chat=${chatId}&to=${this.#lastId}`;
    const data = JSON.stringify({
      conversationId: chatId,
      senderId: from,
      senderNick: "林",
      sessionWebhook,
      ...fields,
    });
    this.push(JSON.stringify({ type: "CALLBACK", headers: { topic: "/v1.0/im/bot/messages/get", messageId }, data }));
    return messageId;
  }

  shown(chatId = "direct"): string[] {
    return this.sent.filter((message) => message.chatId === chatId).map(({ text }) => text);
  }

  answer({ route, body, query, headers }: Call): unknown {
    const { origin, files } = this.#ground;
    switch (route) {
      case "POST /v1.0/gateway/connections/open":
        if (body.clientSecret !== DINGTALK_APP.clientSecret) return 401;
        return { endpoint: `${origin.replace("http", "ws")}/dingtalk`, ticket: "ticket" };
      case "POST /v1.0/oauth2/accessToken":
        return body.appSecret === DINGTALK_APP.clientSecret ? { accessToken: DINGTALK_TOKEN, expireIn: 7200 } : 401;
      case "POST /v1.0/robot/messageFiles/download":
        if (headers["x-acs-dingtalk-access-token"] !== DINGTALK_TOKEN) return 401;
        return { downloadUrl: `${origin}/dingtalk-file?key=${body.downloadCode}` };
      case "GET /dingtalk-file":
        return files.get(query.get("key")!);
      case "POST /robot/sendBySession":
        if (Number(query.get("to")) <= this.#expiredId) {
          this.refusals++;
          return { errcode: 300001, errmsg: "session 不存在" };
        }
        this.sent.push({ chatId: query.get("chat")!, text: body.text.content });
        return { errcode: 0 };
      default:
        return undefined;
    }
  }
}
