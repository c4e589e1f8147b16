// What the parts of one running Feishu bot share.
import type { FeishuBotConfig } from "@velmora/shared/types/chat-bridges.ts";
import { createBridgeLog } from "../bridges/bridge-log.ts";
import type { BridgeNeeds } from "../bridges/bridge-needs.ts";
import type { ChatWaits } from "../bridges/chat-waits.ts";
import { getSettings } from "../settings/settings-service.ts";
import type { UnstartedMessages } from "./chat-runs.ts";
import type { FeishuApi } from "./feishu-api.ts";
import type { FeishuBindings } from "./feishu-bindings.ts";
import type { FeishuDirectory } from "./feishu-directory.ts";
import type { FeishuMessenger } from "./feishu-messenger.ts";
import type { FeishuBridgeContext } from "./prompt-builder.ts";

export const log = createBridgeLog("飞书 Bridge");

export interface FeishuContext {
  readonly needs: BridgeNeeds;
  /** Replaced if a chat chooses another default workspace. */
  bot: FeishuBotConfig;
  readonly api: FeishuApi;
  readonly bindings: FeishuBindings;
  readonly directory: FeishuDirectory;
  readonly messenger: FeishuMessenger;
  readonly waits: ChatWaits;
  readonly unstarted: UnstartedMessages;
  /**
   * Aborted when the bot is stopped. After waiting for anything, check this before starting, sending or writing
   * something.
   */
  readonly stopped: AbortSignal;
}

/** A message that the bot has accepted. */
export interface FeishuMessageContext extends FeishuBridgeContext {
  messageId: string;
  groupName?: string;
}

/** The bot's own defaults, or those of the desktop. */
export function resolveDefaults({ bot }: FeishuContext): {
  workspaceId?: string;
  channelId?: string;
  modelId?: string;
} {
  const { agentWorkspaceId, agentChannelId, agentModelId } = getSettings();
  return {
    workspaceId: bot.defaultWorkspaceId || agentWorkspaceId || undefined,
    channelId: bot.defaultChannelId || agentChannelId || undefined,
    modelId: bot.defaultModelId || agentModelId || undefined,
  };
}
