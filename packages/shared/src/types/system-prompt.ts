// The system prompts that plain chat conversations can choose from.

export interface SystemPrompt {
  id: string;
  name: string;
  content: string;
  /** Only the one that ships with the program; it can be neither edited nor deleted. */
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
