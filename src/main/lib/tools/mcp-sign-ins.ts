// Keeps the sign-ins to MCP servers in the account's folder, and the list of the servers that wait for one, so that they
// don't open a page in the browser after each restart.
import { cpSync, existsSync, mkdirSync, readdirSync, realpathSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { getConfigDir, getMcpRemoteDir, getWantedMcpSignInsPath } from "../storage/config-paths.ts";
import { readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import type { WantedSignIns } from "./mcp-readiness.ts";

export function storedSignIns(): WantedSignIns {
  const read = () => new Set(readJsonFileSafe<string[]>(getWantedMcpSignInsPath(), { accepts: Array.isArray }) ?? []);
  const write = (names: Set<string>) => {
    try {
      writeJsonFileAtomic(getWantedMcpSignInsPath(), [...names], { skipBackup: true });
    } catch (error) {
      console.warn("[Pi MCP] 等待登录的服务器没能记下:", errorMessage(error));
    }
  };
  return {
    has: (name) => read().has(name),
    add(name) {
      const names = read();
      if (!names.has(name)) write(names.add(name));
    },
    delete(name) {
      const names = read();
      if (names.delete(name)) write(names);
    },
  };
}

/**
 * The folder for `mcp-remote`, which otherwise uses the home folder, where each account would be signed in as the others.
 * What lies there already is taken over if it can only be this account's.
 */
export function ownSignInsFolder(home = homedir()): string {
  const folder = getMcpRemoteDir();
  if (existsSync(folder)) return folder;
  const unfinished = `${folder}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished, { mode: 0o700 });
  try {
    const shared = join(home, ".mcp-auth");
    // It may be a link, which can't be copied over a folder.
    if (existsSync(shared) && isOnlyAccount()) cpSync(realpathSync(shared), unfinished, { recursive: true });
  } catch (error) {
    console.warn("[Pi MCP] 已有的 MCP 登录没能全部带进账号的文件夹:", errorMessage(error));
  }
  renameWhenFree(unfinished, folder);
  return folder;
}

/** An account's data lies in "accounts/NAME/desktop". */
function isOnlyAccount(): boolean {
  const accounts = dirname(dirname(getConfigDir()));
  return (
    basename(accounts) === "accounts" && readdirSync(accounts).filter((name) => !name.startsWith(".")).length === 1
  );
}
