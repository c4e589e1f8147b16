// What the small MCP forms make of what was typed. Each check throws the sentence that the form shows.
import type { McpPreset } from "@velmora/shared/config/mcp-presets.ts";
import { type McpTransport, mcpServerEntrySchema, mcpServerNameSchema } from "@velmora/shared/types/mcp.ts";
import { buildMcpPresetEntry } from "@velmora/shared/utils/capabilities/mcp-preset-entry.ts";
import { inferMcpTransportType, normalizeMcpTransportType } from "@velmora/shared/utils/capabilities/mcp-transport.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
import { splitArguments } from "./argument-text.ts";
import {
  copyMcpServerEntry,
  foreignMembers,
  isReservedMcpName,
  isWebAddress,
  type NamedMcpEntry,
  parseKeyValueLines,
  RESERVED_NAME_REFUSAL,
} from "./mcp-entries.ts";

const MCP_NAME_PATTERN = /^[A-Za-z0-9_-]+$/;

export interface PresetFormValues {
  /** Absent for a server that the person describes in JSON. */
  preset?: McpPreset;
  name: string;
  fields: Record<string, string>;
  json: string;
  enabled: boolean;
}

export function checkPresetForm(values: PresetFormValues, taken: readonly string[]): NamedMcpEntry {
  const name = parseWithSchema(mcpServerNameSchema, values.name);
  if (isReservedMcpName(name)) throw new Error(RESERVED_NAME_REFUSAL);
  if (taken.includes(name)) throw new Error("已经有同名的 MCP，请换一个名称");
  const raw = readRawEntry(values);
  if (!isRecord(raw)) throw new Error("MCP 配置需要是一个 JSON 对象");
  const type = raw.type === undefined ? inferMcpTransportType(raw) : normalizeMcpTransportType(raw.type);
  const entry = parseWithSchema(mcpServerEntrySchema, { ...raw, type, enabled: values.enabled });
  if (entry.type !== "stdio" && !isWebAddress(entry.url)) throw new Error("MCP 地址需要以 http:// 或 https:// 开头");
  return { name, entry: { ...foreignMembers(raw), ...entry } };
}

function readRawEntry({ preset, fields, json }: PresetFormValues): unknown {
  if (json.trim()) return JSON.parse(json);
  return preset ? buildMcpPresetEntry(preset, fields) : { type: "http", url: "" };
}

export interface QuickFormValues {
  name: string;
  type: McpTransport;
  command: string;
  url: string;
  /** The variables of a command, or the headers of an address. */
  lines: string;
}

export function checkQuickForm({ type, lines, ...values }: QuickFormValues, taken: readonly string[]): NamedMcpEntry {
  const name = values.name.trim();
  if (!MCP_NAME_PATTERN.test(name)) throw new Error("名称只能用字母、数字、- 和 _");
  if (isReservedMcpName(name)) throw new Error(RESERVED_NAME_REFUSAL);
  if (taken.includes(name)) throw new Error("已经有同名的 MCP 了");
  if (type === "stdio") {
    const [command, ...args] = splitArguments(values.command);
    if (!command) throw new Error("请填写启动命令");
    return {
      name,
      entry: copyMcpServerEntry({ type, command, args, env: parseKeyValueLines(lines, "="), enabled: true }),
    };
  }
  const url = values.url.trim();
  if (!isWebAddress(url)) throw new Error("请填写 http(s) 开头的网址");
  return { name, entry: copyMcpServerEntry({ type, url, headers: parseKeyValueLines(lines, ":"), enabled: true }) };
}
