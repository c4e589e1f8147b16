// DingTalk's open API, as far as a bot needs it: pictures of messages, and replies through a message's webhook.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { DingTalkCredentials } from "./dingtalk-stream.ts";
import {
  DOWNLOAD_TIMEOUT_MS,
  failureOf,
  getBotOrigin,
  MAX_DOWNLOAD_SIZE,
  postJson,
  RefusalError,
  readUpTo,
  withinTime,
} from "./platform-requests.ts";

const DEFAULT_TOKEN_LIFETIME_S = 7200;
const TOKEN_MARGIN_S = 300;
const MIN_TOKEN_LIFETIME_S = 60;

export class DingTalkApi {
  readonly #getCredentials: () => DingTalkCredentials;
  #token: { value: string; expiresAt: number } | undefined;

  constructor(getCredentials: () => DingTalkCredentials) {
    this.#getCredentials = getCredentials;
  }

  async downloadPicture(downloadCode: string, robotCode: string, signal: AbortSignal): Promise<Buffer> {
    const headers = { "x-acs-dingtalk-access-token": await this.#accessToken() };
    const path = "/v1.0/robot/messageFiles/download";
    const { downloadUrl } = await call(path, { downloadCode, robotCode }, "换取下载 URL 失败", headers);
    if (typeof downloadUrl !== "string" || !downloadUrl) throw new Error("钉钉返回空 downloadUrl");
    const response = await fetch(downloadUrl, { signal: withinTime(DOWNLOAD_TIMEOUT_MS, signal) });
    if (!response.ok) throw new Error(`下载图片失败: HTTP ${response.status}`);
    return readUpTo(response.body, MAX_DOWNLOAD_SIZE, "下载图片");
  }

  async #accessToken(): Promise<string> {
    if (this.#token && Date.now() < this.#token.expiresAt) return this.#token.value;
    const { clientId: appKey, clientSecret: appSecret } = this.#getCredentials();
    const answer = await call("/v1.0/oauth2/accessToken", { appKey, appSecret }, "获取 access_token 失败");
    const lifetime = Number(answer.expireIn ?? answer.expiresIn ?? DEFAULT_TOKEN_LIFETIME_S);
    const expiresAt = Date.now() + Math.max(MIN_TOKEN_LIFETIME_S, lifetime - TOKEN_MARGIN_S) * 1000;
    this.#token = { value: String(answer.accessToken), expiresAt };
    return this.#token.value;
  }
}

async function call(path: string, body: object, failure: string, headers?: Record<string, string>) {
  const response = await postJson(getBotOrigin("dingtalk") + path, body, { headers });
  if (!response.ok) throw new Error(`${failure}: HTTP ${response.status} ${await response.text()}`);
  return (await response.json()) as Record<string, unknown>;
}

/** Fails if DingTalk refuses the text, which it also does with status 200. */
export async function postToWebhook(webhook: string, content: string): Promise<void> {
  if (!URL.canParse(webhook)) throw new RefusalError("没有可用的 sessionWebhook");
  const response = await postJson(webhook, { msgtype: "text", text: { content } });
  const answer: unknown = await response.json().catch(() => undefined);
  if (!response.ok) throw failureOf(response.status);
  if (isRecord(answer) && answer.errcode) throw new RefusalError(`errcode=${Number(answer.errcode)}`);
}
