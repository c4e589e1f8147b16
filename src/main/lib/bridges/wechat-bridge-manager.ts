// The one WeChat bot: its login, its start and stop, and the status that pages show. What talks to the platform is
// loaded when it is first needed.
import { rmSync } from "node:fs";
import type { WeChatCredentials, WeChatStatus } from "@velmora/shared/types/chat-bridges.ts";
import { getWeChatBindingsPath, getWeChatMessagesPath, getWeChatUnsentPath } from "../storage/config-paths.ts";
import { createBridgeLog, describeFailure } from "./bridge-log.ts";
import type { BridgeNeeds } from "./bridge-needs.ts";
import type { BridgeRegistryEntry } from "./bridge-registry.ts";
import { type DeletedWorkspace, removeStoredBindings } from "./chat-bindings.ts";
import {
  clearWeChatCredentials,
  getDecryptedCredentials,
  getWeChatConfig,
  saveWeChatCredentials,
  saveWeChatCursor,
} from "./wechat-config.ts";
import type { WeChatReceiver } from "./wechat-receiver.ts";

const NAME = "微信 Bridge";
const log = createBridgeLog(NAME);

export class WeChatBridgeManager {
  readonly #needs: BridgeNeeds;
  #status: WeChatStatus = { status: "disconnected" };
  /** Ends the login or the polling that is in progress, which then no longer changes the status. */
  #activity: AbortController | undefined;
  #receiver: WeChatReceiver | undefined;
  /** Takes the digits that the login waits for. */
  #takeDigits: ((digits: string) => void) | undefined;
  /** True from the start of the bot until the person stops it. */
  #isWanted = false;

  constructor(needs: BridgeNeeds) {
    this.#needs = needs;
  }

  getStatus(): WeChatStatus {
    return { ...this.#status };
  }

  /** Resolves when the bot receives messages, or when it was stopped or another login was started. */
  async startLogin(): Promise<void> {
    const signal = this.#begin();
    this.#setStatus({ status: "waiting_scan", qrCodeData: undefined });
    try {
      const { loginByQrCode } = await import("./wechat-login.ts");
      const login = await loginByQrCode(signal, {
        onCode: (qrCodeData) => {
          this.#setStatus({ status: "waiting_scan", qrCodeData });
          log.info("QR 码已获取，等待扫码...");
        },
        onScanned: () => this.#setStatus({ status: "scanned" }),
        askDigits: (areWrong) => this.#askDigits(areWrong, signal),
      });
      if (signal.aborted) return;
      const credentials = login === "bound" ? getDecryptedCredentials() : login;
      if (!credentials) throw new Error("这个微信账号已经连接过，但这台电脑上没有保存它的登录，请重新扫码再试");
      this.#setStatus({ status: "connecting", qrCodeData: undefined });
      if (login !== "bound") saveWeChatCredentials(login);
      log.info(login === "bound" ? "账号已绑定，沿用已保存的凭证" : "登录成功，凭证已保存");
      await this.#startPolling(credentials, signal);
    } catch (error) {
      if (signal.aborted) return;
      throw new Error(this.#fail("登录失败:", error), { cause: error });
    }
  }

  /** A Chinese keyboard may write them in full width. Does nothing if no login waits for them. */
  typeDigits(typed: string): void {
    const digits = typed.normalize("NFKC").replace(/\D/g, "");
    if (digits) this.#takeDigits?.(digits);
  }

  #askDigits(areWrong: boolean, signal: AbortSignal): Promise<string> {
    this.#setStatus({ status: "scanned", digits: areWrong ? "wrong" : "wanted" });
    return new Promise((resolve, reject) => {
      signal.addEventListener("abort", () => reject(signal.reason));
      this.#takeDigits = (digits) => {
        this.#takeDigits = undefined;
        this.#setStatus({ digits: "checking" });
        resolve(digits);
      };
    });
  }

  async start(): Promise<void> {
    const credentials = getDecryptedCredentials();
    if (!credentials) throw new Error("没有已保存的微信凭证，请先扫码登录");
    await this.#startPolling(credentials, this.#begin());
  }

  stop(): void {
    if (!this.#activity) return;
    this.#end();
    this.#isWanted = false;
    this.#setStatus({ status: "disconnected", qrCodeData: undefined });
    log.info("已停止");
  }

  /** Forgets the login, with the texts of its chat, on this computer only. */
  logout(): void {
    this.stop();
    clearWeChatCredentials();
    saveWeChatCursor("");
    for (const path of [getWeChatUnsentPath(), getWeChatMessagesPath()]) rmSync(path, { force: true });
    log.info("已登出");
  }

  followMovedSessions(): void {
    this.#receiver?.bindings.followMovedSessions();
  }

  removeBindingsForDeletedWorkspace(deleted: DeletedWorkspace): number {
    return (
      this.#receiver?.bindings.removeForDeletedWorkspace(deleted) ??
      removeStoredBindings(getWeChatBindingsPath(), deleted, log)
    );
  }

  toRegistryEntry(): BridgeRegistryEntry {
    return {
      name: NAME,
      shouldAutoStart() {
        const { enabled, credentials } = getWeChatConfig();
        return enabled && Boolean(credentials);
      },
      needsRecovery: () => this.#isWanted && this.#status.status === "error",
      // The program starts its bots late, and the person may already have started this one.
      start: async () => (this.#activity ? undefined : this.start()),
      stop: () => this.stop(),
      recover: () => this.#recover(),
    };
  }

  /** Doesn't disturb a login that is in progress. */
  async #recover(): Promise<void> {
    const receiver = this.#receiver;
    if (this.#status.status !== "error") receiver?.poll.renew();
    else if (receiver) this.#poll(receiver);
    else if (this.#isWanted) await this.start();
  }

  async #startPolling(credentials: WeChatCredentials, signal: AbortSignal): Promise<void> {
    this.#isWanted = true;
    const { WeChatReceiver } = await import("./wechat-receiver.ts");
    if (signal.aborted) return;
    const onContact = (isReached: boolean) => {
      if (!signal.aborted) this.#followContact(isReached);
    };
    this.#receiver = new WeChatReceiver(credentials, { ...this.#needs, onContact }, signal, log);
    this.#poll(this.#receiver);
    void this.#receiver.inbox.runs.tellLeftBehind();
  }

  #followContact(isReached: boolean): void {
    const status = isReached ? "connected" : "connecting";
    if (status !== this.#status.status) this.#setStatus({ status, ...(isReached && { connectedAt: Date.now() }) });
  }

  #poll(receiver: WeChatReceiver): void {
    this.#setStatus({ status: "connected", connectedAt: Date.now(), qrCodeData: undefined });
    log.info("长轮询已启动");
    receiver.poll.run().catch((error) => {
      if (this.#receiver === receiver) this.#fail("长轮询异常退出:", error);
    });
  }

  #begin(): AbortSignal {
    this.#end();
    this.#activity = new AbortController();
    return this.#activity.signal;
  }

  #end(): void {
    this.#takeDigits = undefined;
    this.#activity?.abort();
    this.#activity = undefined;
    this.#receiver = undefined;
  }

  #fail(what: string, error: unknown): string {
    const errorMessage = describeFailure(error);
    this.#setStatus({ status: "error", errorMessage, qrCodeData: undefined });
    log.error(what, errorMessage);
    return errorMessage;
  }

  #setStatus(changes: Partial<WeChatStatus>): void {
    this.#status = { ...this.#status, digits: undefined, ...changes };
    this.#needs.agents.tellWindows("wechat:status-changed", this.getStatus());
  }
}
