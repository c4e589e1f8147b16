// Asks WeChat for new messages, again and again, and passes them on one after another.
import type { BridgeLog } from "./bridge-log.ts";
import { backoffMs, pause } from "./platform-requests.ts";
import type { ILinkClient, WeChatMessage } from "./wechat-client.ts";
import { loadWeChatCursor, saveWeChatCursor } from "./wechat-config.ts";

export const INITIAL_BACKOFF_MS = 3000;
const HANDLE_MESSAGE_TIMEOUT_MS = 90_000;
const MAX_CONSECUTIVE_FAILURES = 5;
const SESSION_EXPIRED_CODE = -14;
const CURSOR_RESET_PAUSE_MS = 5000;
/** A request that is still open after this time has reached the platform, which holds it until there are messages. */
const HELD_MS = 12_000;

export interface PollNeeds {
  client: Pick<ILinkClient, "getUpdates">;
  handle(message: WeChatMessage): Promise<void>;
  /** Called when all messages of an answer were handled. */
  handOver(): Promise<void>;
  /** Called again and again with whether the platform can be reached. */
  onContact(isReached: boolean): void;
  stopped: AbortSignal;
  log: BridgeLog;
}

export class WeChatPoll {
  /** True while there may be further messages from the same answer. */
  isReading = false;
  readonly #needs: PollNeeds;
  #cursor = loadWeChatCursor();
  #savedCursor = this.#cursor;
  #round = new AbortController();

  constructor(needs: PollNeeds) {
    this.#needs = needs;
    needs.stopped.addEventListener("abort", () => this.renew());
  }

  /** Resolves when it is stopped. Fails only if the login has expired; other errors are followed by another try. */
  async run(): Promise<void> {
    const { handle, handOver, stopped, log, onContact } = this.#needs;
    let failures = 0;
    while (!stopped.aborted) {
      this.#round = new AbortController();
      const { signal } = this.#round;
      let messages: WeChatMessage[] | "expired";
      const held = setTimeout(() => onContact(true), HELD_MS).unref();
      try {
        messages = await this.#ask(signal).finally(() => clearTimeout(held));
        failures = 0;
        onContact(true);
      } catch (error) {
        if (signal.aborted) continue;
        onContact(false);
        const wait = backoffMs(++failures, INITIAL_BACKOFF_MS);
        log.warn(`轮询失败 (${failures}/${MAX_CONSECUTIVE_FAILURES})，${wait}ms 后重试:`, error);
        if (failures >= MAX_CONSECUTIVE_FAILURES) log.warn("连续失败过多，可能需要重新登录");
        await pause(wait, signal);
        continue;
      }
      if (messages === "expired") await this.#resetCursor(signal);
      else {
        this.isReading = true;
        for (const message of messages) if (!stopped.aborted) await this.#inTime(handle(message));
        this.isReading = false;
        this.saveCursor();
        await this.#inTime(handOver());
      }
    }
  }

  /** Cancels the present request or pause, and asks again. Messages that have arrived are still handled. */
  renew(): void {
    this.#round.abort();
  }

  async #ask(signal: AbortSignal): Promise<WeChatMessage[] | "expired"> {
    const {
      ret,
      errcode,
      errmsg,
      get_updates_buf: cursor,
      msgs,
    } = await this.#needs.client.getUpdates(this.#cursor, signal);
    this.#needs.stopped.throwIfAborted();
    if (errcode === SESSION_EXPIRED_CODE) return "expired";
    if (ret !== 0 && errcode) throw new Error(`服务端错误: ret=${ret} errcode=${errcode} ${errmsg ?? ""}`);
    if (cursor) this.#cursor = cursor;
    if (!Array.isArray(msgs)) throw new Error("响应中没有消息列表");
    return msgs;
  }

  async #resetCursor(signal: AbortSignal): Promise<void> {
    if (!this.#cursor) throw new Error("微信会话已过期，请重新扫码登录");
    this.#needs.log.warn("session 过期，重置同步游标");
    this.#cursor = "";
    this.saveCursor();
    await pause(CURSOR_RESET_PAUSE_MS, signal);
  }

  /**
   * Called right before messages are handed to the agent. So they come again if the program ends before, but not if one
   * of them crashes it.
   */
  saveCursor(): void {
    if (this.#cursor === this.#savedCursor || this.#needs.stopped.aborted) return;
    saveWeChatCursor(this.#cursor);
    this.#savedCursor = this.#cursor;
  }

  /** Waits for the message up to a limit. If it takes longer, the next one is handled at the same time. */
  async #inTime(work: Promise<void>): Promise<void> {
    const { log } = this.#needs;
    const handled = new AbortController();
    work.catch((error) => log.error("处理消息失败:", error)).finally(() => handled.abort());
    await pause(HANDLE_MESSAGE_TIMEOUT_MS, handled.signal);
    if (!handled.signal.aborted) log.error("处理消息失败:", "handleMessage 超时");
  }
}
