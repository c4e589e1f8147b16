// Checks the values of the small MCP forms. Each function throws an error with the message that the form shows.
import type { McpPreset } from "@velmora/shared/config/mcp-presets.ts";
import { mcpServerEntrySchema, mcpServerNameSchema } from "@velmora/shared/types/mcp.ts";
import { buildMcpPresetEntry } from "@velmora/shared/utils/capabilities/mcp-preset-entry.ts";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
import {
  copyMcpServerEntry,
  foreignMembers,
  isReservedMcpName,
  isWebAddress,
  type NamedMcpEntry,
  RESERVED_NAME_REFUSAL,
} from "./mcp-entries.ts";
import { readPastedServer } from "./pasted-server.ts";
import { buildMcpServerEntry, type ServerFormValues } from "./server-form-values.ts";

const MCP_NAME_PATTERN = /^[A-Za-z0-9_-]+$/;

export interface PresetFormValues {
  /** Undefined for a server that is described in JSON. */
  preset?: McpPreset;
  name: string;
  fields: Record<string, string>;
  json: string;
  /** Used if there is no preset and `json` is empty. */
  server: ServerFormValues;
  enabled: boolean;
}

export function checkPresetForm(values: PresetFormValues, taken: readonly string[]): NamedMcpEntry {
  const name = parseWithSchema(mcpServerNameSchema, values.name);
  if (isReservedMcpName(name)) throw new Error(RESERVED_NAME_REFUSAL);
  if (taken.includes(name)) throw new Error("已经有同名的 MCP，请换一个名称");
  const raw = readRawEntry(values);
  const entry = parseWithSchema(mcpServerEntrySchema, { ...raw, enabled: values.enabled });
  if (entry.type !== "stdio" && !isWebAddress(entry.url)) throw new Error("MCP 地址需要以 http:// 或 https:// 开头");
  return { name, entry: { ...foreignMembers(raw), ...entry } };
}

function readRawEntry({ preset, fields, json, server }: PresetFormValues): object {
  if (json.trim()) return readPastedServer(json).entry;
  return preset ? buildMcpPresetEntry(preset, fields) : buildMcpServerEntry(server);
}

export function checkServerForm(values: ServerFormValues, taken: readonly string[]): NamedMcpEntry {
  const name = values.name.trim();
  if (!MCP_NAME_PATTERN.test(name)) throw new Error("名称只能用字母、数字、- 和 _");
  if (isReservedMcpName(name)) throw new Error(RESERVED_NAME_REFUSAL);
  if (taken.includes(name)) throw new Error("已经有同名的 MCP 了");
  if (values.type === "stdio") {
    if (!values.command.trim()) throw new Error("请填写启动命令");
  } else if (!isWebAddress(values.url.trim())) throw new Error("请填写 http(s) 开头的网址");
  return { name, entry: copyMcpServerEntry(buildMcpServerEntry({ ...values, enabled: true })) };
}
