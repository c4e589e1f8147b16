// Lets Feishu make a bot's app: the page shows a code, and the person scans it. One registration is under way at a time.
import type { FeishuAppRegistration, SaveFeishuBotInput } from "@velmora/shared/types/chat-bridges.ts";
import type { Page } from "../../../host/host.ts";
import { drawQrCode } from "../bridges/qr-image.ts";

export class FeishuRegistration {
  #current: AbortController | undefined;
  /** By App ID, from the scan until the page has saved the bot. */
  readonly #secrets = new Map<string, string>();

  /** Nothing is saved here: the page saves the bot. */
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
            // The page then offers the address itself.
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

  /** Fills in the secret of an app that has just been made. No page is handed it. */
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
