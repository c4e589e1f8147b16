// The system prompts that plain chat can choose from.
import type { SystemPrompt, SystemPromptConfig, SystemPromptInput } from "../types/system-prompt.ts";
import type { Nothing } from "./nothing.ts";

export const SYSTEM_PROMPT_IPC_CHANNELS = {
  GET_CONFIG: "system-prompt:get-config",
  CREATE: "system-prompt:create",
  UPDATE: "system-prompt:update",
  DELETE: "system-prompt:delete",
  UPDATE_APPEND_SETTING: "system-prompt:update-append-setting",
  SET_DEFAULT: "system-prompt:set-default",
} as const;

export interface SystemPromptRequests {
  "system-prompt:get-config": { args: []; reply: SystemPromptConfig };
  "system-prompt:create": { args: [input: SystemPromptInput]; reply: SystemPrompt };
  "system-prompt:update": { args: [id: string, input: Partial<SystemPromptInput>]; reply: SystemPrompt };
  "system-prompt:delete": { args: [id: string]; reply: Nothing };
  "system-prompt:update-append-setting": { args: [enabled: boolean]; reply: Nothing };
  /** Null selects the built-in prompt. */
  "system-prompt:set-default": { args: [id: string | null]; reply: Nothing };
}
