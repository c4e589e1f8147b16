// Logs a WeChat bot in. The desktop shows a code, which the owner scans and confirms on the phone.
import type { WeChatCredentials } from "@velmora/shared/types/chat-bridges.ts";
import { textOf } from "./chat-text.ts";
import { backoffMs, getBotOrigin, pause, REQUEST_TIMEOUT_MS, withinTime } from "./platform-requests.ts";
import { drawQrCode } from "./qr-image.ts";
import { INITIAL_BACKOFF_MS } from "./wechat-poll.ts";

const QR_STATUS_TIMEOUT_MS = 40_000;

export interface LoginListener {
  onCode(image: string): void;
  onScanned(): void;
}

/** Fails as soon as the signal aborts, and doesn't call the listener any more. */
export async function loginByQrCode(signal: AbortSignal, listener: LoginListener): Promise<WeChatCredentials> {
  const api = `${getBotOrigin("wechat")}/ilink/bot`;
  const response = await fetch(`${api}/get_bot_qrcode?bot_type=3`, { signal: withinTime(REQUEST_TIMEOUT_MS, signal) });
  if (!response.ok) throw new Error(`获取二维码失败: HTTP ${response.status}`);
  const code = (await response.json()) as Record<string, unknown>;
  const image = await drawQrCode(textOf(code.qrcode_img_content));
  signal.throwIfAborted();
  listener.onCode(image);

  for (;;) {
    const answer = await nextStatus(`${api}/get_qrcode_status?qrcode=${textOf(code.qrcode)}`, signal);
    signal.throwIfAborted();
    if (answer.status === "confirmed") return toCredentials(answer);
    if (answer.status === "expired") throw new Error("二维码已过期，请重新获取");
    // This is how the platform spells it.
    if (answer.status === "scaned") listener.onScanned();
  }
}

/** The platform answers only when something has changed, or after a while. */
async function nextStatus(url: string, signal: AbortSignal): Promise<Record<string, unknown>> {
  for (let failures = 0; ; ) {
    const inTime = withinTime(QR_STATUS_TIMEOUT_MS, signal);
    try {
      const response = await fetch(url, { signal: inTime });
      if (response.ok) return (await response.json()) as Record<string, unknown>;
      await response.body?.cancel();
      await pause(backoffMs(++failures, INITIAL_BACKOFF_MS), signal);
    } catch (error) {
      if (signal.aborted || !inTime.aborted) throw error;
    }
  }
}

function toCredentials(answer: Record<string, unknown>): WeChatCredentials {
  const [botToken, ilinkBotId] = [textOf(answer.bot_token), textOf(answer.ilink_bot_id)];
  if (!botToken || !ilinkBotId) throw new Error("扫码成功但未获取到有效凭证");
  return { botToken, ilinkBotId, baseUrl: textOf(answer.baseurl), ilinkUserId: textOf(answer.ilink_user_id) };
}
