// Reads and changes the MCP servers of a workspace. All pages use these functions. The core only accepts the whole
// configuration, so each change reads it, replaces one entry and writes it, while other changes wait.
import type { WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { findMcpEntry, type McpSet, type StoredMcpEntry, withMcpEntry } from "./mcp-entries.ts";

const inOrder = oneAtATimeByKey();
const TRIES = 10;

/** Waits for earlier changes. */
export function readWorkspaceMcpServers(slug: string): Promise<McpSet> {
  return inOrder(slug, async () => (await pageBridge.getWorkspaceMcpConfig(slug)).servers);
}

export async function readMcpServerAtOnce(slug: string, name: string): Promise<StoredMcpEntry | undefined> {
  return findMcpEntry((await pageBridge.getWorkspaceMcpConfig(slug)).servers, name);
}

/**
 * Receives the stored entry and returns the new one. Returning undefined removes the entry, and returning the same
 * object changes nothing. May throw an error to cancel the change.
 */
export type McpEntryChange = (stored: StoredMcpEntry | undefined) => StoredMcpEntry | undefined;

/** Returns the servers after the change. */
export function changeWorkspaceMcpServer(slug: string, name: string, change: McpEntryChange): Promise<McpSet> {
  return inOrder(slug, () => changeMcpServerAtOnce(slug, name, change));
}

/** Doesn't wait for earlier changes, which never end in a page that is being closed. */
export async function changeMcpServerAtOnce(slug: string, name: string, change: McpEntryChange): Promise<McpSet> {
  for (let tries = 0; tries < TRIES; tries++) {
    const config = await pageBridge.getWorkspaceMcpConfig(slug);
    const stored = findMcpEntry(config.servers, name);
    const entry = change(stored);
    if (entry === stored) return config.servers;
    const servers = withMcpEntry(config.servers, name, entry);
    // Writes nothing if the file has changed since it was read.
    if ((await pageBridge.saveWorkspaceMcpConfig(slug, { ...config, servers }, config)) !== false) return servers;
  }
  throw new Error("这里的内容正在变化，请稍后再保存");
}

/** Runs in the same order as the changes above, because these switches are stored in the same file. */
export function switchBuiltinMcpServer(slug: string, id: string, enabled: boolean): Promise<WorkspaceCapabilities> {
  return inOrder(slug, () => pageBridge.setBuiltinMcpEnabled(slug, id, enabled));
}
