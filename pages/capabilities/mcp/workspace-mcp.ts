// Reads and changes the MCP servers of a workspace. All pages use these functions. The core only accepts the whole
// configuration, so each change reads it, replaces one entry and writes it, while other changes wait.
import type { WorkspaceCapabilities, WorkspaceMcpConfig } from "@velmora/shared/types/workspace.ts";
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { findMcpEntry, type McpSet, type StoredMcpEntry, withMcpEntry } from "./mcp-entries.ts";

const inTurn = oneAtATimeByKey();
/** The last known configuration of each workspace. */
const known = new Map<string, WorkspaceMcpConfig>();

async function readConfig(slug: string): Promise<WorkspaceMcpConfig> {
  const config = await pageBridge.getWorkspaceMcpConfig(slug);
  known.set(slug, config);
  return config;
}

/** Waits for earlier changes. */
export function readWorkspaceMcpServers(slug: string): Promise<McpSet> {
  return inTurn(slug, async () => (await readConfig(slug)).servers);
}

/**
 * Receives the stored entry and returns the new one. Returning undefined removes the entry, and returning the same
 * object changes nothing. May throw an error to cancel the change.
 */
export type McpEntryChange = (stored: StoredMcpEntry | undefined) => StoredMcpEntry | undefined;

/** Returns the servers after the change. */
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
 * For a page that is being closed and can't wait for answers. The core writes nothing if the file has been changed in
 * the meantime.
 */
export function changeWorkspaceMcpServerAtOnce(slug: string, name: string, change: McpEntryChange): void {
  const config = known.get(slug);
  if (!config) return;
  const servers = withMcpEntry(config.servers, name, change(findMcpEntry(config.servers, name)));
  void pageBridge.saveWorkspaceMcpConfig(slug, { ...config, servers }, config);
}

/** Runs in the same order as the changes above, because these switches are stored in the same file. */
export function switchBuiltinMcpServer(slug: string, id: string, enabled: boolean): Promise<WorkspaceCapabilities> {
  return inTurn(slug, () => pageBridge.setBuiltinMcpEnabled(slug, id, enabled));
}
