// A card in a chat that is updated while a run goes on. Only the latest version waits, and one is sent at a time.
import { createBridgeLog, describeFailure } from "../bridges/bridge-log.ts";
import { OutageError, pause, sendOnceOnline } from "../bridges/platform-requests.ts";
import type { FeishuApi, MessageTarget } from "./feishu-api.ts";
import type { FeishuCard } from "./message-cards.ts";

const THROTTLE_MS = 400;
const RETRY_PAUSES_MS = [200, 400];
/** For an answer while Feishu does nothing for anybody. Otherwise the chat would never get it. */
const OUTAGE_PAUSES_MS = [...RETRY_PAUSES_MS, 2000, 5000, 10_000];

const log = createBridgeLog("飞书");

type CardApi = Pick<FeishuApi, "createCard" | "updateCard" | "sendMessage">;

export class CardStream {
  readonly #api: CardApi;
  readonly cardId: string;
  readonly #stopped: AbortSignal;
  #sequence: number;
  /** Draws the latest version. Many are replaced before they are drawn. */
  #pending: (() => FeishuCard) | undefined;
  #timer: NodeJS.Timeout | undefined;
  #inFlight: Promise<unknown> | undefined;
  #isFinished = false;

  /** After `stopped` has aborted, nothing more is sent. */
  static async open(api: CardApi, target: MessageTarget, card: FeishuCard, stopped: AbortSignal): Promise<CardStream> {
    const cardId = await api.createCard(card);
    stopped.throwIfAborted();
    const messageId = await api.sendMessage(target, "interactive", { type: "card", data: { card_id: cardId } });
    if (!messageId) throw new Error("发送 card 消息未返回 message_id");
    return new CardStream(api, cardId, stopped);
  }

  /**
   * For a card from an earlier start of the program. Each version needs a higher number than the last, so the numbers
   * continue from the present time in seconds.
   */
  static takeOver(api: CardApi, cardId: string, stopped: AbortSignal): CardStream {
    return new CardStream(api, cardId, stopped, Math.floor(Date.now() / 1000));
  }

  private constructor(api: CardApi, cardId: string, stopped: AbortSignal, sequence = 1) {
    this.#api = api;
    this.cardId = cardId;
    this.#sequence = sequence;
    this.#stopped = stopped;
  }

  update(draw: () => FeishuCard): void {
    if (this.#isFinished) return;
    this.#pending = draw;
    if (!this.#inFlight) this.#timer ??= setTimeout(() => this.#sendPending(), THROTTLE_MS);
  }

  /** Sends the last version as soon as the present one has arrived. Returns false if that fails. */
  async finish(card: FeishuCard, isAnswer = false): Promise<boolean> {
    this.#isFinished = true;
    clearTimeout(this.#timer);
    await this.#inFlight;
    return this.#send(card, isAnswer ? OUTAGE_PAUSES_MS : RETRY_PAUSES_MS);
  }

  #sendPending(): void {
    const card = this.#pending!();
    this.#pending = undefined;
    this.#timer = undefined;
    this.#inFlight = this.#send(card).then(() => {
      this.#inFlight = undefined;
      if (this.#pending) this.update(this.#pending);
    });
  }

  /** Never fails. */
  async #send(card: FeishuCard, outagePauses = RETRY_PAUSES_MS): Promise<boolean> {
    for (let attempt = 0; !this.#stopped.aborted; attempt++) {
      // With the same number, Feishu would refuse it if the last attempt has arrived after all.
      const sequence = this.#sequence++;
      try {
        await sendOnceOnline(() => this.#api.updateCard(this.cardId, card, sequence), this.#stopped);
        return true;
      } catch (error) {
        const pauses = error instanceof OutageError ? outagePauses : RETRY_PAUSES_MS;
        if (attempt < pauses.length) {
          await pause(pauses[attempt]!, this.#stopped);
          continue;
        }
        log.error("cardkit.card.update 失败（已达最大重试）", {
          cardId: this.cardId,
          sequence,
          error: describeFailure(error),
        });
        break;
      }
    }
    return false;
  }
}
