// Keeps the list of the MCP servers that wait for a sign-in, so that they don't open a page in the browser after each
// restart.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { getWantedMcpSignInsPath } from "../storage/config-paths.ts";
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
