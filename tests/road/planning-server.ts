// An MCP server for a workspace. If it is named "planning", deleting with it needs the person's approval.
import { McpServer } from "@modelcontextprotocol/server";
import { StdioServerTransport } from "@modelcontextprotocol/server/stdio";
import * as z from "zod";

const server = new McpServer({ name: "planning", version: "1.0.0" });
server.registerTool(
  "delete_tag",
  { description: "删除一个标签", inputSchema: z.object({ name: z.string() }) },
  ({ name }) => ({
    content: [{ type: "text", text: `标签“${name}”已删除` }],
  }),
);
await server.connect(new StdioServerTransport());
