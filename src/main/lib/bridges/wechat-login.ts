// Logs a WeChat bot in. The desktop shows a code, which the owner scans and confirms on the phone.
import { WECHAT_CLIENT_HEADERS as headers } from "@velmora/shared/config/wechat-protocol.ts";
import type { WeChatCredentials } from "@velmora/shared/types/chat-bridges.ts";
import { textOf } from "./chat-text.ts";
import {
  backoffMs,
  getBotOrigin,
  getBotTestOrigin,
  pause,
  REQUEST_TIMEOUT_MS,
  withinTime,
} from "./platform-requests.ts";
import { drawQrCode } from "./qr-image.ts";
import { INITIAL_BACKOFF_MS } from "./wechat-poll.ts";

const QR_STATUS_TIMEOUT_MS = 40_000;
/** Between an answer and the next question. */
const QUESTION_PAUSE_MS = 1000;
/** If nobody types the digits, the login ends, and the one before it can go on. */
const DIGITS_TIMEOUT_MS = 5 * 60_000;
const EXPIRED = "二维码已过期，请重新获取";

export interface LoginListener {
  onCode(image: string): void;
  onScanned(): void;
  /** Resolves with the digits that the phone shows. `areWrong` is true if those given before were wrong. */
  askDigits(areWrong: boolean): Promise<string>;
}

/**
 * Fails as soon as the signal aborts, and doesn't call the listener any more. Returns "bound" if the account is bound
 * already: then no new credentials come, and those of its last login stay valid.
 */
export async function loginByQrCode(
  signal: AbortSignal,
  listener: LoginListener,
): Promise<WeChatCredentials | "bound"> {
  let origin = getBotOrigin("wechat");
  const response = await fetch(`${origin}/ilink/bot/get_bot_qrcode?bot_type=3`, {
    headers,
    signal: withinTime(REQUEST_TIMEOUT_MS, signal),
  });
  if (!response.ok) throw new Error(`获取二维码失败: HTTP ${response.status}`);
  const code = (await response.json()) as Record<string, unknown>;
  const image = await drawQrCode(textOf(code.qrcode_img_content));
  signal.throwIfAborted();
  listener.onCode(image);

  let digits = "";
  /** The host that has the login, if it isn't the one that has made the code. */
  let otherOrigin = "";
  for (;;) {
    const question = `${origin}/ilink/bot/get_qrcode_status?qrcode=${textOf(code.qrcode)}`;
    const answer = await nextStatus(digits ? `${question}&verify_code=${digits}` : question, signal);
    const rest = pause(QUESTION_PAUSE_MS, signal);
    signal.throwIfAborted();
    // The platform spells "scanned" and "bound" like this.
    switch (answer.status) {
      case "confirmed":
        return toCredentials(answer, otherOrigin);
      case "binded_redirect":
        return "bound";
      case "expired":
        throw new Error(EXPIRED);
      case "verify_code_blocked":
        throw new Error("数字输错的次数太多，这个二维码已经失效，请重新扫码连接");
      case "need_verifycode":
        digits = (await Promise.race([listener.askDigits(digits !== ""), pause(DIGITS_TIMEOUT_MS, signal)])) ?? "";
        if (!digits) throw new Error(EXPIRED);
        break;
      case "scaned_but_redirect":
        otherOrigin = originOf(textOf(answer.redirect_host)) ?? otherOrigin;
        origin = otherOrigin || origin;
        listener.onScanned();
        break;
      case "scaned":
        digits = "";
        listener.onScanned();
    }
    await rest;
  }
}

/** A test's platforms have no certificates. */
function originOf(host: string): string | undefined {
  return URL.parse(`${getBotTestOrigin() ? "http" : "https"}://${host}`)?.origin;
}

/** The platform answers only when something has changed, or after a while. */
async function nextStatus(url: string, signal: AbortSignal): Promise<Record<string, unknown>> {
  for (let failures = 0; ; ) {
    const inTime = withinTime(QR_STATUS_TIMEOUT_MS, signal);
    try {
      const response = await fetch(url, { headers, signal: inTime });
      if (response.ok) return (await response.json()) as Record<string, unknown>;
      await response.body?.cancel();
      await pause(backoffMs(++failures, INITIAL_BACKOFF_MS), signal);
    } catch (error) {
      if (signal.aborted || !inTime.aborted) throw error;
      await pause(QUESTION_PAUSE_MS, signal);
    }
  }
}

function toCredentials(answer: Record<string, unknown>, otherOrigin: string): WeChatCredentials {
  const [botToken, ilinkBotId] = [textOf(answer.bot_token), textOf(answer.ilink_bot_id)];
  if (!botToken || !ilinkBotId) throw new Error("扫码成功但未获取到有效凭证");
  const baseUrl = textOf(answer.baseurl) || otherOrigin;
  return { botToken, ilinkBotId, baseUrl, ilinkUserId: textOf(answer.ilink_user_id) };
}
