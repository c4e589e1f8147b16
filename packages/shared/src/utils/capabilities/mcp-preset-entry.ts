import type { McpPreset } from "../../config/mcp-presets.ts";
import type { McpServerEntry } from "../../types/mcp.ts";

/**
 * The server entry that a preset gives with what the user filled in. A field that was cleared stays empty, also when it
 * has a default. Fails when a field that is needed is blank.
 */
export function buildMcpPresetEntry(preset: McpPreset, values: Readonly<Record<string, string>>): McpServerEntry {
  const filled = new Map(preset.fields.map((field) => [field.key, values[field.key] ?? field.defaultValue ?? ""]));
  for (const field of preset.fields) {
    if (!field.optional && !filled.get(field.key)?.trim()) throw new Error(`请填写${field.label}`);
  }

  const entry = fillTexts(preset.entry, filled) as McpServerEntry;
  const token = filled.get("token");
  if (preset.source === "custom" && token) entry.headers = { Authorization: `Bearer ${token}` };
  return entry;
}

function fillTexts(template: unknown, values: ReadonlyMap<string, string>): unknown {
  if (typeof template === "string") {
    // Through a function: in a replacement text, "$&" inside a person's token would have a meaning.
    return template.replace(/\{\{(\w+)(:url)?\}\}/g, (_placeholder, key: string, inUrl?: string) => {
      const value = values.get(key) ?? "";
      return inUrl ? encodeURIComponent(value) : value;
    });
  }
  if (Array.isArray(template)) return template.map((item) => fillTexts(item, values));
  if (typeof template === "object" && template !== null) {
    return Object.fromEntries(Object.entries(template).map(([key, value]) => [key, fillTexts(value, values)]));
  }
  return template;
}
