const MAX_LENGTH = 60;

/** The name of a project's MCP server when a specialist gets a copy. Specialists accept fewer characters than projects. */
export function toSpecialistMcpName(name: string): string {
  const plain = name.replace(/[^A-Za-z0-9_-]+/g, "-").replace(/^-+|-+$/g, "");
  return plain.slice(0, MAX_LENGTH) || "mcp";
}
