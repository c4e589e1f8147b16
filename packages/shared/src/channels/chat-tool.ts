// The tools that chat answers may call.
import type { ChatToolInfo, ChatToolMeta, ChatToolState } from "../types/chat.ts";
import type { Nothing } from "./nothing.ts";

export const CHAT_TOOL_IPC_CHANNELS = {
  GET_ALL_TOOLS: "chat-tool:get-all-tools",
  GET_TOOL_CREDENTIALS: "chat-tool:get-credentials",
  UPDATE_TOOL_STATE: "chat-tool:update-state",
  UPDATE_TOOL_CREDENTIALS: "chat-tool:update-credentials",
  TEST_TOOL: "chat-tool:test",
  CREATE_CUSTOM_TOOL: "chat-tool:create-custom",
  DELETE_CUSTOM_TOOL: "chat-tool:delete-custom",
  CUSTOM_TOOL_CHANGED: "chat-tool:custom-tool-changed",
} as const;

export interface ChatToolRequests {
  "chat-tool:get-all-tools": { args: []; reply: ChatToolInfo[] };
  "chat-tool:get-credentials": { args: [toolId: string]; reply: Record<string, string> };
  "chat-tool:update-state": { args: [toolId: string, state: ChatToolState]; reply: Nothing };
  "chat-tool:update-credentials": { args: [toolId: string, credentials: Record<string, string>]; reply: Nothing };
  "chat-tool:test": { args: [toolId: string]; reply: { success: boolean; message: string } };
  "chat-tool:create-custom": { args: [meta: ChatToolMeta]; reply: Nothing };
  "chat-tool:delete-custom": { args: [toolId: string]; reply: Nothing };
}

export interface ChatToolEvents {
  /** To every window. */
  "chat-tool:custom-tool-changed": [];
}
