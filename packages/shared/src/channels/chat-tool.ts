// The tools that chat answers may call.
import type { ChatToolInfo, ChatToolMeta, ChatToolState } from "../types/chat.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const CHAT_TOOL_REQUESTS = {
  getChatTools: request("chat-tool:get-all-tools").as<() => ChatToolInfo[]>(0),
  /** Returns an empty record if no credentials are stored. */
  getChatToolCredentials: request("chat-tool:get-credentials").as<(toolId: string) => Record<string, string>>(1),
  updateChatToolState: request("chat-tool:update-state").as<(toolId: string, state: ChatToolState) => Nothing>(2),
  updateChatToolCredentials:
    request("chat-tool:update-credentials").as<(toolId: string, credentials: Record<string, string>) => Nothing>(2),
  testChatTool: request("chat-tool:test").as<(toolId: string) => { success: boolean; message: string }>(1),
  /** Creates a tool, which is switched off at first. If there is one with the same id, it is replaced. */
  createCustomChatTool: request("chat-tool:create-custom").as<(meta: ChatToolMeta) => Nothing>(1),
  deleteCustomChatTool: request("chat-tool:delete-custom").as<(toolId: string) => Nothing>(1),
};

export type ChatToolRequests = ByChannel<typeof CHAT_TOOL_REQUESTS>;

export interface ChatToolEvents {
  /** Sent to all windows. */
  "chat-tool:custom-tool-changed": [];
}
