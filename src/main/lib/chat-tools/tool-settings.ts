// Stores in "chat-tools.json" which chat tools are switched on, and the person's own ones. The file contains keys, so
// only the owner may read it. It is read each time, since the skill "tool-builder" writes it too.
import type { ChatToolMeta, ChatToolParameter, ChatToolState } from "@velmora/shared/types/chat.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { lazySafeStorage } from "../models/safe-storage.ts";
import { getChatToolsConfigPath } from "../storage/config-paths.ts";
import { defineFields } from "../storage/record-fields.ts";
import { readJsonFileForUpdate, readJsonFileOrFail, writeJsonFileAtomic } from "../storage/safe-file.ts";

const PRIVATE = 0o600;
/** The id that the search had in earlier versions, when people had to set it up. */
const LEGACY_ID = "web-search";

type Fields = Record<string, string>;

const TOOL_FIELDS = defineFields<ChatToolMeta>("Chat 工具", {
  id: "text",
  name: "text",
  description: "text",
  params: "records",
  icon: "text",
  category: "text",
  executorType: "text",
  systemPromptAppend: "text",
  httpConfig: "record",
});
const PARAMETER_FIELDS = defineFields<ChatToolParameter>("Chat 工具参数", {
  name: "text",
  type: "text",
  description: "text",
  required: "flag",
  enum: "texts",
});
const REQUEST_FIELDS = defineFields<NonNullable<ChatToolMeta["httpConfig"]>>("Chat 工具请求", {
  urlTemplate: "text",
  method: "text",
  headers: "record",
  bodyTemplate: "text",
  resultPath: "text",
});

export interface ChatToolsConfig {
  /** A tool without a state is switched off. */
  toolStates: Record<string, ChatToolState>;
  /** The values are encrypted. */
  toolCredentials: Record<string, Fields>;
  customTools: ChatToolMeta[];
}

export function getChatToolsConfig(): ChatToolsConfig {
  let config = complete({});
  try {
    config = readConfig(readJsonFileOrFail);
    if (removeEntries(config, LEGACY_ID)) saveChatToolsConfig(config);
  } catch (error) {
    console.error("[Chat 工具配置] 读取或整理配置失败:", error);
  }
  return config;
}

export function saveChatToolsConfig(config: ChatToolsConfig): void {
  try {
    writeJsonFileAtomic(getChatToolsConfigPath(), config, { mode: PRIVATE });
  } catch (error) {
    console.error("[Chat 工具配置] 保存配置失败:", error);
    throw new Error("保存 Chat 工具配置失败", { cause: error });
  }
}

export function updateToolState(toolId: string, { enabled }: ChatToolState): void {
  change((config) => {
    config.toolStates = { ...config.toolStates, [toolId]: { enabled: enabled === true } };
  });
}

/** Returns the decrypted values, which must not be sent to pages. */
export function getToolCredentials(toolId: string): Fields {
  return mapFields(getChatToolsConfig().toolCredentials[toolId], unseal);
}

/** An empty value keeps the stored one, since pages never get that. */
export function updateToolCredentials(toolId: string, credentials: Fields): void {
  change((config) => {
    const stored = mapFields(config.toolCredentials[toolId], unseal);
    config.toolCredentials = { ...config.toolCredentials, [toolId]: mapFields(fillBlanks(credentials, stored), seal) };
  });
}

/**
 * Adds a tool, which is switched off at first, or replaces the one with the same id. An empty header keeps the stored
 * one.
 */
export function addCustomTool(meta: ChatToolMeta): void {
  if (!isToolMeta(meta)) throw new Error("工具定义不完整");
  change((config) => {
    const old = config.customTools.find(({ id }) => id === meta.id);
    const tool = withHeaders(meta, (headers) => fillBlanks(headers, old?.httpConfig?.headers ?? {}));
    config.customTools = [...config.customTools.filter(({ id }) => id !== meta.id), tool];
    config.toolStates = { ...config.toolStates, [meta.id]: { enabled: false } };
  });
}

export function deleteCustomTool(toolId: string): void {
  change((config) => {
    config.customTools = config.customTools.filter(({ id }) => id !== toolId);
    removeEntries(config, toolId);
  });
}

/** People may edit the file by hand. An entry without these fields stays there, but isn't used. */
export function isToolMeta(value: unknown): value is ChatToolMeta {
  if (!isRecord(value) || typeof value.id !== "string" || value.id === "" || typeof value.name !== "string")
    return false;
  return value.params === undefined || (Array.isArray(value.params) && value.params.every(isRecord));
}

/** For pages: the names of secret fields, without their values. */
export const blankValues = (fields: Fields): Fields => mapFields(fields, () => "");

export function withHeaders(meta: ChatToolMeta, edit: (headers: Fields) => Fields): ChatToolMeta {
  const { httpConfig } = meta;
  return httpConfig?.headers ? { ...meta, httpConfig: { ...httpConfig, headers: edit(httpConfig.headers) } } : meta;
}

const fillBlanks = (given: Fields, stored: Fields) =>
  mapFields(given, (value, name) => (value.trim() ? value : (stored[name] ?? value)));

function mapFields(fields: Fields | undefined, edit: (value: string, name: string) => string): Fields {
  return Object.fromEntries(Object.entries(fields ?? {}).map(([name, value]) => [name, edit(String(value), name)]));
}

/** Fails if the system has no secure storage. */
const seal = (value: string) => value && Buffer.from(lazySafeStorage.encryptString(value)).toString("base64");

function unseal(value: string): string {
  try {
    return lazySafeStorage.decryptString(Buffer.from(value, "base64"));
  } catch {
    // Older files contain the text itself.
    return value;
  }
}

/** Returns whether there were any entries. */
function removeEntries({ toolStates, toolCredentials }: ChatToolsConfig, toolId: string): boolean {
  const holders = [toolStates, toolCredentials].filter((entries) => Object.hasOwn(entries, toolId));
  for (const entries of holders) delete entries[toolId];
  return holders.length > 0;
}

function change(edit: (config: ChatToolsConfig) => void): void {
  const config = readConfig(readJsonFileForUpdate);
  edit(config);
  removeEntries(config, LEGACY_ID);
  saveChatToolsConfig(config);
}

function isConfig(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { toolStates = {}, toolCredentials = {}, customTools = [] } = value;
  return Array.isArray(customTools) && [toolStates, toolCredentials, ...customTools].every(isRecord);
}

function readConfig(read: typeof readJsonFileForUpdate): ChatToolsConfig {
  return complete(read<ChatToolsConfig>(getChatToolsConfigPath(), { mode: PRIVATE, accepts: isConfig }) ?? {});
}

/** Removes fields of a wrong type. Otherwise the provider would refuse all chats. */
function soundTool(stored: ChatToolMeta): ChatToolMeta {
  if (!isToolMeta(stored)) return stored;
  const { params, httpConfig, ...tool } = TOOL_FIELDS.dropBad(stored);
  return {
    ...tool,
    description: tool.description ?? "",
    ...(params && { params: params.map(PARAMETER_FIELDS.dropBad).filter(({ name }) => name) }),
    ...(httpConfig && { httpConfig: REQUEST_FIELDS.dropBad(httpConfig) }),
  } as ChatToolMeta;
}

function complete(stored: Partial<ChatToolsConfig>): ChatToolsConfig {
  const { toolStates, toolCredentials = {}, customTools = [] } = stored;
  return {
    ...stored,
    toolStates: { "agent-mode-recommend": { enabled: true }, ...toolStates },
    toolCredentials,
    customTools: customTools.map(soundTool),
  };
}
