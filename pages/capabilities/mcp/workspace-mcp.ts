// The one way in which pages read and change a project's MCP servers. The core takes the configuration whole, so a change
// reads it afresh, touches one entry, and has the project to itself until it is written.
import type { WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { createTurns } from "../parts/turns.ts";
import { findMcpEntry, type McpSet, type StoredMcpEntry, withMcpEntry } from "./mcp-entries.ts";

const inTurn = createTurns();

/** With every change that was asked for before. */
export function readWorkspaceMcpServers(slug: string): Promise<McpSet> {
  return inTurn(slug, async () => (await pageBridge.getWorkspaceMcpConfig(slug)).servers);
}

/** Gets the entry as it is stored now, and returns the new one: none to remove it, the same to leave it. It may refuse. */
export type McpEntryChange = (stored: StoredMcpEntry | undefined) => StoredMcpEntry | undefined;

/** Gives the servers as they are afterwards. */
export function changeWorkspaceMcpServer(slug: string, name: string, change: McpEntryChange): Promise<McpSet> {
  return inTurn(slug, async () => {
    const config = await pageBridge.getWorkspaceMcpConfig(slug);
    const stored = findMcpEntry(config.servers, name);
    const entry = change(stored);
    if (entry === stored) return config.servers;
    const servers = withMcpEntry(config.servers, name, entry);
    await pageBridge.saveWorkspaceMcpConfig(slug, { ...config, servers });
    return servers;
  });
}

/** These switches lie in the same file. */
export function switchBuiltinMcpServer(slug: string, id: string, enabled: boolean): Promise<WorkspaceCapabilities> {
  return inTurn(slug, () => pageBridge.setBuiltinMcpEnabled(slug, id, enabled));
}
