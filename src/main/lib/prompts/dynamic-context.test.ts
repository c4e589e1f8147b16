import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import { expect, test } from "vitest";
import { buildDynamicContext } from "./dynamic-context.ts";
import type { DynamicContextInput } from "./prompt-contracts.ts";
import { testDependencies } from "./test-dependencies.ts";

const SERVERS: Record<string, McpServerEntry> = {
  files: { type: "stdio", command: "npx", args: ["-y", "mcp-files", "--api-key=s3cret"], enabled: true },
  bridge: { type: "stdio", command: "npx", args: ["mcp-remote", "https://a.test/mcp?key=s3cret"], enabled: true },
  maps: { type: "http", url: "https://lin:s3cret@maps.test/mcp?ak=s3cret#s3cret", enabled: false },
  plain: { type: "sse", url: "https://plain.test", enabled: true },
  broken: { type: "http", url: "maps.test/?key=s3cret", enabled: true },
  foreign: { type: "stdio", command: { path: "npx" } as never, enabled: true },
};
const dependencies = testDependencies({
  getWorkspaceMcpConfig: () => ({ servers: SERVERS }),
  readWorkspaceProjectFile: () => "目标：周报",
});
const build = (input: DynamicContextInput) => buildDynamicContext(input, dependencies, new Date(2026, 11, 21, 18, 3));

test("a message of a workspace carries its servers without their secrets, its memory and the working folder", () => {
  const [time, ...rest] = build({ workspaceName: "周报", workspaceSlug: "weekly", agentCwd: "/a<b>&c" }).split("\n\n");
  expect(time).toMatch(/^\*\*当前时间: Monday, December 21, 2026 at 06:03 PM \S+\*\*$/);
  expect(rest).toEqual([
    [
      "<workspace_state>",
      "项目: 周报",
      "MCP 服务器:",
      "- files (stdio, 已启用): npx",
      "- bridge (stdio, 已启用): npx",
      "- maps (http, 已禁用): https://maps.test",
      "- plain (sse, 已启用): https://plain.test",
      "- broken (http, 已启用): （网址格式无法解析）",
      "- foreign (stdio, 已启用): ",
      "</workspace_state>",
    ].join("\n"),
    "<project_memory>\n目标：周报\n</project_memory>",
    "<working_directory>/a<b>&c</working_directory>",
  ]);
});

test("who may not use the workspace's servers isn't told of them", () => {
  expect(build({ workspaceSlug: "weekly", specialistMcpServers: {} })).not.toContain("<workspace_state>");
  expect(build({ workspaceSlug: "weekly", specialistMcpServers: { own: SERVERS.files! } })).toContain(
    "你自带的 MCP 服务器（专员不用工作区的 MCP）:\n- own (stdio",
  );
  expect(build({ workspaceSlug: "weekly", allowedMcpServerNames: ["plain"] })).toContain("MCP 服务器:\n- plain");
  expect(build({ workspaceSlug: "weekly", allowedMcpServerNames: [] })).not.toContain("MCP 服务器");
});

test("the agent is told which server can't be reached", () => {
  const context = build({ workspaceSlug: "weekly", missingMcpServerNames: ["plain"] });
  expect(context).toContain(
    "- plain (sse, 没有连上，这一轮用不了它的工具): https://plain.test\n- broken (http, 已启用)",
  );
});

test("a workspace in the user's own folder has no project memory, and no workspace nothing but the time", () => {
  expect(build({ workspaceSlug: "local", workspaceName: "网站" })).not.toContain("<project_memory>");
  expect(build({}).split("\n")).toHaveLength(1);
});
