// The one way in which pages read and change a workspace's MCP servers. The core takes the configuration whole, so a
// change reads it afresh, touches one entry, and has the workspace to itself until it is written.
import type { WorkspaceCapabilities, WorkspaceMcpConfig } from "@velmora/shared/types/workspace.ts";
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { findMcpEntry, type McpSet, type StoredMcpEntry, withMcpEntry } from "./mcp-entries.ts";

const inTurn = oneAtATimeByKey();
/** What each workspace's file holds, as far as this page knows. */
const known = new Map<string, WorkspaceMcpConfig>();

async function readConfig(slug: string): Promise<WorkspaceMcpConfig> {
  const config = await pageBridge.getWorkspaceMcpConfig(slug);
  known.set(slug, config);
  return config;
}

/** Waits for the changes that were asked for earlier. */
export function readWorkspaceMcpServers(slug: string): Promise<McpSet> {
  return inTurn(slug, async () => (await readConfig(slug)).servers);
}

/**
 * Gets the stored entry and returns the new one: undefined removes it, the same one leaves it alone. It may throw to
 * refuse.
 */
export type McpEntryChange = (stored: StoredMcpEntry | undefined) => StoredMcpEntry | undefined;

/** Returns the servers as they are afterwards. */
export function changeWorkspaceMcpServer(slug: string, name: string, change: McpEntryChange): Promise<McpSet> {
  return inTurn(slug, async () => {
    const config = await readConfig(slug);
    const stored = findMcpEntry(config.servers, name);
    const entry = change(stored);
    if (entry === stored) return config.servers;
    const servers = withMcpEntry(config.servers, name, entry);
    const changed = { ...config, servers };
    known.set(slug, changed);
    await pageBridge.saveWorkspaceMcpConfig(slug, changed);
    return servers;
  });
}

/**
 * For a page that is closing, and can't wait for answers. The core writes nothing if the file has changed meanwhile.
 */
export function changeWorkspaceMcpServerAtOnce(slug: string, name: string, change: McpEntryChange): void {
  const config = known.get(slug);
  if (!config) return;
  const servers = withMcpEntry(config.servers, name, change(findMcpEntry(config.servers, name)));
  void pageBridge.saveWorkspaceMcpConfig(slug, { ...config, servers }, config);
}

/** Stands here because these switches are stored in the same file. */
export function switchBuiltinMcpServer(slug: string, id: string, enabled: boolean): Promise<WorkspaceCapabilities> {
  return inTurn(slug, () => pageBridge.setBuiltinMcpEnabled(slug, id, enabled));
}
