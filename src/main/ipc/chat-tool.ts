// Requests about the tools of chats. Pages can set their secrets, but never read them.
import type { ChatToolRequests } from "@velmora/shared/channels/chat-tool.ts";
import { getAllToolInfos } from "../lib/chat-tools/tool-registry.ts";
import {
  addCustomTool,
  blankValues,
  deleteCustomTool,
  getToolCredentials,
  updateToolCredentials,
  updateToolState,
} from "../lib/chat-tools/tool-settings.ts";
import type { Handlers } from "./handlers.ts";

export function chatToolHandlers(): Handlers<keyof ChatToolRequests> {
  return {
    "chat-tool:get-all-tools": () => getAllToolInfos(),
    "chat-tool:get-credentials": (_from, toolId) => blankValues(getToolCredentials(toolId)),
    "chat-tool:update-state": (_from, toolId, state) => updateToolState(toolId, state),
    "chat-tool:update-credentials": (_from, toolId, credentials) => updateToolCredentials(toolId, credentials),
    "chat-tool:create-custom": (_from, meta) => addCustomTool(meta),
    "chat-tool:delete-custom": (_from, toolId) => deleteCustomTool(toolId),
    "chat-tool:test": (_from, toolId) => ({ success: false, message: `工具 ${toolId} 不支持测试` }),
  };
}
