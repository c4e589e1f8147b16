// Receives the messages of a DingTalk or WeChat bot. Phones send a picture and its text as two messages, so attachments
// wait here for a text that the agent can take.
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import {
  countAttachments,
  type ReceivedAttachment,
  saveAttachmentToSession,
  sortAttachments,
} from "./chat-attachments.ts";
import {
  BridgeCommandHandler,
  type BridgeCommandHandlerConfig,
  type IncomingMessage,
  NO_CHANNEL,
} from "./command-handler.ts";
import { isCommand } from "./command-lookups.ts";
import { PendingAttachments } from "./pending-attachments.ts";

export interface ChatInboxConfig extends BridgeCommandHandlerConfig {
  /** The word for attachments in replies. */
  noun: "图片" | "附件";
  maxPending: number;
  sweepIntervalMs: number;
}

export class ChatInbox {
  readonly handler: BridgeCommandHandler;
  readonly #config: ChatInboxConfig;
  readonly #pending: PendingAttachments;

  constructor(config: ChatInboxConfig) {
    this.handler = new BridgeCommandHandler(config);
    this.#config = config;
    this.#pending = new PendingAttachments(config.maxPending, config.log);
    const sweeper = setInterval(() => this.#pending.dropExpired(), config.sweepIntervalMs).unref();
    config.stopped.addEventListener("abort", () => clearInterval(sweeper));
  }

  async receive(message: IncomingMessage, received: readonly ReceivedAttachment[]): Promise<void> {
    const { chatId, text, reply } = message;
    const { noun, stopped } = this.#config;
    if (stopped.aborted) return;
    if (!text.trim()) {
      if (received.length === 0) return;
      const counts = countAttachments(this.#pending.add(chatId, received));
      return reply(`📎 已收到 ${counts.join("和 ")}，请继续发送文字消息以触发处理。`);
    }

    const attachments = sortAttachments([...this.#pending.take(chatId), ...received]);
    if (attachments.length === 0 || isCommand(text)) {
      this.#pending.add(chatId, attachments);
      return this.handler.handleIncomingMessage(message);
    }
    if (this.handler.isSessionActive(chatId)) {
      this.#pending.add(chatId, attachments);
      return reply(`❌ 上一条消息仍在处理中，${noun}已暂存，请稍候再试`);
    }

    const binding = this.handler.ensureBinding(chatId);
    if (!binding) return reply(NO_CHANNEL);
    const workspace = getAgentWorkspace(binding.workspaceId);
    if (!workspace) return reply(`⚠️ 当前未设置项目，无法保存${noun}`);
    const saved = attachments.map((attachment) =>
      saveAttachmentToSession(workspace.slug, binding.sessionId, attachment),
    );
    await this.handler.handleIncomingMessage(message, saved);
  }
}
