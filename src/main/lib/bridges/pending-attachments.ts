// Pictures and files that came without text. They wait for the chat's next text, up to a limit.
import { type BridgeLog, shortId } from "./bridge-log.ts";
import type { ReceivedAttachment } from "./chat-attachments.ts";

const PENDING_TTL_MS = 10 * 60_000;
const KINDS = [
  { kind: "image", name: "图片", unit: "张" },
  { kind: "file", name: "文件", unit: "个" },
] as const;

interface Entry {
  attachments: ReceivedAttachment[];
  /** When the first one came. Later ones don't extend the time. */
  createdAt: number;
}

export class PendingAttachments {
  readonly #entries = { image: new Map<string, Entry>(), file: new Map<string, Entry>() };
  readonly #maxOfKind: number;
  readonly #log: BridgeLog;

  /** Each chat keeps only the latest `maxOfKind` of each kind. */
  constructor(maxOfKind: number, log: BridgeLog) {
    this.#maxOfKind = maxOfKind;
    this.#log = log;
  }

  /** Returns all attachments that wait now. */
  add(chatId: string, received: readonly ReceivedAttachment[]): ReceivedAttachment[] {
    this.dropExpired();
    return KINDS.flatMap(({ kind }) => {
      const { attachments: earlier = [], createdAt = Date.now() } = this.#entries[kind].get(chatId) ?? {};
      const attachments = [...earlier, ...received.filter((each) => each.kind === kind)].slice(-this.#maxOfKind);
      if (attachments.length > 0) this.#entries[kind].set(chatId, { attachments, createdAt });
      return attachments;
    });
  }

  take(chatId: string): ReceivedAttachment[] {
    this.dropExpired();
    return KINDS.flatMap(({ kind }) => {
      const attachments = this.#entries[kind].get(chatId)?.attachments ?? [];
      this.#entries[kind].delete(chatId);
      return attachments;
    });
  }

  dropExpired(): void {
    for (const { kind, name, unit } of KINDS) {
      for (const [chatId, { attachments, createdAt }] of this.#entries[kind]) {
        if (Date.now() - createdAt <= PENDING_TTL_MS) continue;
        this.#entries[kind].delete(chatId);
        this.#log.info(`清理过期${name}缓冲: ${shortId(chatId)}... (${attachments.length} ${unit})`);
      }
    }
  }
}
