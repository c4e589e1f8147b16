import { expect, test } from "vitest";
import { MCP_PRESETS, type McpPreset } from "../../config/mcp-presets.ts";
import { mcpServerEntrySchema, mcpServerNameSchema } from "../../types/mcp.ts";
import { parseWithSchema } from "../schema.ts";
import { buildMcpPresetEntry } from "./mcp-preset-entry.ts";

function preset(id: string): McpPreset {
  return MCP_PRESETS.find((candidate) => candidate.id === id)!;
}

test("each of the 28 presets, filled in, is a valid server under its own name", () => {
  expect(new Set(MCP_PRESETS.map((each) => each.id)).size).toBe(28);

  for (const each of MCP_PRESETS) {
    const values = Object.fromEntries(
      each.fields.map((field) => [field.key, field.key === "url" ? "https://mcp.example.com/mcp" : "value"]),
    );
    const entry = buildMcpPresetEntry(each, values);
    expect(parseWithSchema(mcpServerEntrySchema, entry), each.id).toEqual(entry);
    expect(parseWithSchema(mcpServerNameSchema, each.id)).toBe(each.id);
    expect(JSON.stringify(entry), each.id).not.toContain("{{");
  }
});

test("what a person enters arrives unchanged, and encoded where it stands in an address", () => {
  expect(buildMcpPresetEntry(preset("github"), { token: "a$&b$1 " }).headers).toEqual({
    Authorization: "Bearer a$&b$1 ",
  });
  expect(buildMcpPresetEntry(preset("amap"), { key: "a b&c" }).url).toBe("https://mcp.amap.com/mcp?key=a%20b%26c");
});

test("defaults fill what was left out, and a needed field that is blank is named", () => {
  expect(buildMcpPresetEntry(preset("obsidian"), { token: "secret" }).env).toMatchObject({
    OBSIDIAN_HOST: "127.0.0.1",
    OBSIDIAN_PORT: "27124",
  });
  expect(() => buildMcpPresetEntry(preset("obsidian"), { token: " " })).toThrow("请填写Local REST API 密钥");
  expect(() => buildMcpPresetEntry(preset("kdocs"), { url: "", token: "secret" })).toThrow("请填写MCP 服务地址");
});

test("an adapter of the user's own gets a header only with a token", () => {
  const url = "https://adapter.example.com/mcp";
  expect(buildMcpPresetEntry(preset("shimo"), { url, token: "" })).toEqual({ type: "http", url, enabled: false });
  expect(buildMcpPresetEntry(preset("shimo"), { url, token: "secret" }).headers).toEqual({
    Authorization: "Bearer secret",
  });
});
