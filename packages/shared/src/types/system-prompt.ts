// The system prompts that plain chat conversations can choose from.

export interface SystemPrompt {
  id: string;
  name: string;
  content: string;
  /** True for the prompt that comes with the program. It can't be edited or deleted. */
  isBuiltin: boolean;
  createdAt: number;
  updatedAt: number;
}

export interface SystemPromptConfig {
  prompts: SystemPrompt[];
  defaultPromptId: string;
  /** Whether chat adds the current date, time and user name to the chosen prompt. */
  appendDateTimeAndUserName: boolean;
}

export interface SystemPromptInput {
  name: string;
  content: string;
}
