// What a DingTalk or WeChat bot sends to its chats, one text after another. If the platform refuses a text, it waits with
// all that follows it until somebody writes in the chat again. Trying earlier would make WeChat refuse for longer. What
// waits is kept on the disk, since the next message may come after a restart.
import { existsSync } from "node:fs";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { readJsonFileForUpdate, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { type BridgeLog, describeFailure } from "./bridge-log.ts";
import { cutIntoPieces } from "./chat-text.ts";
import { OutageError, RefusalError, sendOnceOnline } from "./platform-requests.ts";

const MAX_ADDRESSES = 200;
/** After so many messages that didn't help, the text itself may be the reason. */
const MAX_VAIN_MESSAGES = 2;
export const IN_PLACE_OF_REFUSED = "⚠️ 有一段回复发不出来，请在电脑上查看。";

interface OutboxRules {
  path: string;
  /** The length that the platform always takes. */
  pieceLength: number;
  /**
   * True if a refused text has no consequences. Then a longer text is cut only after it was refused, and an answer is
   * also tried after a refused notice.
   */
  canTryFreely?: boolean;
  /** Fails with a `RefusalError` if the platform refuses the text. */
  post(chatId: string, text: string, address: string): Promise<void>;
}

export class ChatOutbox {
  readonly #rules: OutboxRules;
  readonly #log: BridgeLog;
  readonly #stopped: AbortSignal;
  readonly #waiting = new Map<string, string[]>();
  /** The chats in which something was refused since their last message. */
  readonly #closed = new Set<string>();
  /** How many messages of a chat, one after another, have not made the platform take what waits there. */
  readonly #vainMessages = new Map<string, number>();
  /** What an answer needs, from the latest message of each chat. The one that it answers may have expired meanwhile. */
  readonly #addresses = new Map<string, string>();
  readonly #inOrder = oneAtATimeByKey();
  /** True if the file could not be read. It may still be intact, so it isn't overwritten then. */
  #isUnread = false;

  constructor(rules: OutboxRules, log: BridgeLog, stopped: AbortSignal) {
    this.#rules = rules;
    this.#log = log;
    this.#stopped = stopped;
    try {
      const stored = readJsonFileForUpdate<Record<string, unknown>>(rules.path, { accepts: isRecord }) ?? {};
      for (const [chatId, texts] of Object.entries(stored)) {
        const kept = Array.isArray(texts) ? texts.filter((text) => typeof text === "string") : [];
        if (kept.length > 0) this.#waiting.set(chatId, kept);
      }
    } catch (error) {
      this.#isUnread = true;
      log.error("读取待发送的消息失败:", error);
    }
  }

  /** Called for each message of the chat, before it is answered. What waits there goes out first. */
  reopen(chatId: string, address: string): void {
    if (address) this.#addresses.set(chatId, address);
    if (this.#addresses.size > MAX_ADDRESSES) this.#addresses.delete(this.#addresses.keys().next().value!);
    void this.#inOrder(chatId, () => this.#sendWaiting(chatId, address));
  }

  async #sendWaiting(chatId: string, address: string): Promise<void> {
    this.#closed.delete(chatId);
    const texts = this.#waiting.get(chatId) ?? [];
    const count = texts.length;
    await this.#deliver(chatId, texts, address);
    if (texts.length === 0) return void this.#vainMessages.delete(chatId);
    if (this.#stopped.aborted) return;
    const vain = texts.length < count ? 0 : (this.#vainMessages.get(chatId) ?? 0) + 1;
    this.#vainMessages.set(chatId, vain);
    // If the platform takes another text, it will never take this one, and the chat would be silent for ever.
    if (vain < MAX_VAIN_MESSAGES || !(await this.#post(chatId, IN_PLACE_OF_REFUSED, address))) return;
    texts.shift();
    this.#save();
    this.#vainMessages.delete(chatId);
    await this.#sendWaiting(chatId, address);
  }

  /**
   * Resolves when the text was sent, or waits. `address` is used if the chat has no later one. A notice tells only what
   * is going on at the moment, so it never waits.
   */
  send(chatId: string, text: string, address: string, isNotice = false): Promise<void> {
    const { pieceLength, canTryFreely } = this.#rules;
    return this.#inOrder(chatId, async () => {
      const texts = canTryFreely ? [text] : [...cutIntoPieces(text, pieceLength)];
      const isClosed = this.#waiting.has(chatId) || (!canTryFreely && this.#closed.has(chatId));
      if (!isClosed) await this.#deliver(chatId, texts, address);
      if (texts.length === 0 || isNotice || this.#stopped.aborted) return;
      this.#waiting.set(chatId, [...(this.#waiting.get(chatId) ?? []), ...texts]);
      this.#save();
    });
  }

  /** Removes from the list what was sent. Never fails. */
  async #deliver(chatId: string, texts: string[], address: string): Promise<void> {
    const { pieceLength } = this.#rules;
    while (texts.length > 0 && !this.#stopped.aborted) {
      const [text = ""] = texts;
      if (await this.#post(chatId, text, address)) texts.shift();
      else if (text.length > pieceLength) texts.splice(0, 1, ...cutIntoPieces(text, pieceLength));
      else return;
      if (this.#waiting.get(chatId) === texts) this.#save();
    }
  }

  /** False if the text has certainly not arrived. */
  async #post(chatId: string, text: string, given: string): Promise<boolean> {
    const address = this.#addresses.get(chatId) || given;
    try {
      await sendOnceOnline(() => this.#rules.post(chatId, text, address), this.#stopped);
      return true;
    } catch (error) {
      const reason = describeFailure(error);
      this.#log.error(`发送消息失败: ${address ? reason.replaceAll(address, "[REDACTED]") : reason}`);
      if (!(error instanceof RefusalError)) return !this.#stopped.aborted;
      if (!(error instanceof OutageError)) this.#closed.add(chatId);
      return false;
    }
  }

  #save(): void {
    // The file is deleted with its bot, which may still be sending a text.
    if (this.#stopped.aborted && !existsSync(this.#rules.path)) return;
    for (const [chatId, texts] of this.#waiting) if (texts.length === 0) this.#waiting.delete(chatId);
    try {
      if (this.#isUnread) throw new Error("待发送的消息未能读取，不会被覆盖");
      writeJsonFileAtomic(this.#rules.path, Object.fromEntries(this.#waiting), { skipBackup: true });
    } catch (error) {
      this.#log.error("保存待发送的消息失败:", error);
    }
  }
}
