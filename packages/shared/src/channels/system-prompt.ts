// The system prompts that plain chat can choose from.
import type { SystemPrompt, SystemPromptConfig, SystemPromptInput } from "../types/system-prompt.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const SYSTEM_PROMPT_REQUESTS = {
  getSystemPromptConfig: request("system-prompt:get-config").as<() => SystemPromptConfig>(0),
  createSystemPrompt: request("system-prompt:create").as<(input: SystemPromptInput) => SystemPrompt>(1),
  /** Returns false without a change if the prompt is no longer the `expected` one, or was deleted. */
  updateSystemPrompt:
    request("system-prompt:update").as<
      (id: string, input: Partial<SystemPromptInput>, expected?: SystemPromptInput) => SystemPrompt | false
    >(3),
  deleteSystemPrompt: request("system-prompt:delete").as<(id: string) => Nothing>(1),
  /** Whether chat adds the current date, time and user name to the prompt. */
  updateAppendSetting: request("system-prompt:update-append-setting").as<(enabled: boolean) => Nothing>(1),
  /** Null selects the built-in prompt. */
  setDefaultPrompt: request("system-prompt:set-default").as<(id: string | null) => Nothing>(1),
};

export type SystemPromptRequests = ByChannel<typeof SYSTEM_PROMPT_REQUESTS>;
