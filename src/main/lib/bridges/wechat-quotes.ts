// What WeChat's messages quote. Newer phones name only the id of the quoted message, so the latest ones are remembered,
// those of the bot as well. They are kept on the disk: a person also quotes what was said before a restart.
import { WECHAT_ITEM_TYPE } from "@velmora/shared/config/wechat-protocol.ts";
import { cutText } from "@velmora/shared/utils/cut-text.ts";
import { readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import type { BridgeLog } from "./bridge-log.ts";
import { textOf } from "./chat-text.ts";
import type { WeChatItem } from "./wechat-client.ts";

const MAX_MESSAGES = 200;
const MAX_LENGTH = 1000;

const NAMES = new Map<number | undefined, string>([
  [WECHAT_ITEM_TYPE.IMAGE, "[图片]"],
  [WECHAT_ITEM_TYPE.VOICE, "[语音]"],
  [WECHAT_ITEM_TYPE.FILE, "[文件]"],
  [WECHAT_ITEM_TYPE.VIDEO, "[视频]"],
]);

export class WeChatQuotes {
  readonly #path: string;
  readonly #log: BridgeLog;
  /** The texts by message id, oldest first. */
  readonly #said: Map<string, string>;

  constructor(path: string, log: BridgeLog) {
    this.#path = path;
    this.#log = log;
    this.#said = new Map(readJsonFileSafe<[string, string][]>(path, { accepts: isListOfTexts }) ?? []);
  }

  remember(id: string, items: readonly WeChatItem[]): void {
    if (!id) return;
    this.#said.set(id, cutText(items.map(describeItem).filter(Boolean).join("\n"), MAX_LENGTH));
    if (this.#said.size > MAX_MESSAGES) this.#said.delete(this.#said.keys().next().value!);
    try {
      writeJsonFileAtomic(this.#path, [...this.#said], { skipBackup: true });
    } catch (error) {
      this.#log.warn("保存最近的消息失败:", error);
    }
  }

  /** Undefined if the message quotes nothing, and empty if it isn't known what. */
  read(items: readonly WeChatItem[]): string | undefined {
    const quote = items.find((item) => item.ref_msg)?.ref_msg;
    if (!quote) return undefined;
    const text = describeItem(quote.message_item ?? {}) || this.#said.get(String(quote.svr_id)) || "";
    return [...new Set([textOf(quote.title), text])].filter(Boolean).join("\n");
  }
}

function describeItem({ type, text_item: text, file_item: file }: WeChatItem): string {
  return textOf(text?.text) || [NAMES.get(type), textOf(file?.file_name)].filter(Boolean).join(" ");
}

function isListOfTexts(value: unknown): boolean {
  const isEntry = (entry: unknown) => Array.isArray(entry) && entry.every((part) => typeof part === "string");
  return Array.isArray(value) && value.every(isEntry);
}
