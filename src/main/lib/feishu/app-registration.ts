// Creates a bot's app in Feishu: the page shows a code, which the person scans. Only one registration can be in
// progress.
import type { FeishuAppRegistration, SaveFeishuBotInput } from "@velmora/shared/types/chat-bridges.ts";
import type { Page } from "../../../host/host.ts";
import { drawQrCode } from "../bridges/qr-image.ts";

export class FeishuRegistration {
  #current: AbortController | undefined;
  /** The secrets of new apps by their App ID, until the page saves the bot. */
  readonly #secrets = new Map<string, string>();

  /** Doesn't save the bot. The page does that. */
  async start(page: Page): Promise<FeishuAppRegistration> {
    this.cancel();
    const registration = new AbortController();
    const { signal } = registration;
    this.#current = registration;
    const tell = (event: string, value: object) => {
      if (!signal.aborted && page.alive()) page.send(event, value);
    };
    try {
      const { registerFeishuApp } = await import("./feishu-sdk.ts");
      const { appSecret, ...app } = await registerFeishuApp(signal, {
        async onQRCodeReady({ url, expireIn }) {
          const dataUrl = await drawQrCode(url).catch((error) => {
            // The page then shows the address instead.
            console.error("[飞书扫码注册] QRCode 生成失败:", error);
            return "";
          });
          tell("feishu:register-app-qrcode", { url, dataUrl, expireIn });
        },
        onStatusChange: ({ status, interval }) => tell("feishu:register-app-status", { status, interval }),
      });
      this.#secrets.set(app.appId, appSecret);
      return app;
    } finally {
      if (this.#current === registration) this.#current = undefined;
    }
  }

  /** Adds the secret of an app that was just created, since pages never get it. */
  withSecret(input: SaveFeishuBotInput): SaveFeishuBotInput {
    const appSecret = input.appSecret || (this.#secrets.get(input.appId) ?? "");
    this.#secrets.delete(input.appId);
    return { ...input, appSecret };
  }

  cancel(): void {
    this.#current?.abort();
    this.#current = undefined;
  }
}
