// The configuration of MCP servers in workspaces, specialists and forms.
import * as z from "zod";

export const mcpServerNameSchema = z
  .string()
  .trim()
  .min(1, "请填写 MCP 名称")
  .max(64)
  .regex(/^[A-Za-z0-9_-]+$/, "MCP 名称只能用字母、数字、- 和 _");

const NEEDS_ADDRESS = "stdio 需要填命令，http / sse 需要填网址";
const namedValues = z.record(z.string().max(200), z.string().max(8000));

/** How to connect to an MCP server. Fields for other kinds of connections may be present, but aren't used. */
export const mcpServerEntrySchema = z
  .object({
    type: z.enum(["stdio", "http", "sse"]),
    /** The program of a stdio server. */
    command: z.string().trim().min(1, NEEDS_ADDRESS).max(1000).optional(),
    args: z.array(z.string().max(2000)).max(100).optional(),
    env: namedValues.optional(),
    /** The address of an http or sse server. */
    url: z.string().trim().pipe(z.url().max(2000)).optional(),
    headers: namedValues.optional(),
    /** How many seconds a connection may take to start. */
    timeout: z.int().min(1).max(600).optional(),
    /** Runs can only use servers that are enabled. */
    enabled: z.boolean(),
  })
  .refine((entry) => (entry.type === "stdio" ? entry.command : entry.url), NEEDS_ADDRESS);

export type McpServerEntry = z.infer<typeof mcpServerEntrySchema>;
export type McpTransport = McpServerEntry["type"];

/** A specialist's own servers by name. */
export const mcpServersSchema = z
  .record(mcpServerNameSchema, mcpServerEntrySchema)
  .refine((servers) => Object.keys(servers).length <= 30, "一位专员最多配 30 个 MCP");

export interface McpServerTestResult {
  success: boolean;
  /** Shown to the user. */
  message: string;
}
