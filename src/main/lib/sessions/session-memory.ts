// Where the agent's memory of a session lies. It has the same words as the transcript.
import { basename, join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { getSdkSessionsDir } from "../storage/config-paths.ts";
import { readMemoryHeader } from "../storage/memory-header.ts";

type Users = ReadonlyMap<string, readonly AgentSessionMeta[]>;

/** Which sessions go on with each file, by its name. */
export const usersOfMemories = (sessions: readonly AgentSessionMeta[]): Users =>
  Map.groupBy(sessions, ({ piSessionFile = "" }) => basename(piSessionFile));

/** The folder with the record of the session's runs, and the files that no other session goes on with. */
export function listMemory(
  { id, piSessionFile = "", leftMemories = [] }: AgentSessionMeta,
  users: Users,
): { runs: string; files: string[] } {
  const folder = getSdkSessionsDir();
  const isInUse = (name: string) => users.get(name)?.some((user) => user.id !== id);
  const names = new Set<string>();
  // A conversation that was cut back goes on in a new file, which names the earlier one.
  for (const last of [piSessionFile, ...leftMemories]) {
    for (let name = basename(last); name.endsWith(".jsonl") && !isInUse(name) && !names.has(name); ) {
      names.add(name);
      const { parentSession } = readMemoryHeader(join(folder, name));
      name = typeof parentSession === "string" ? basename(parentSession) : "";
    }
  }
  return { runs: join(folder, "durable", id), files: [...names].map((name) => join(folder, name)) };
}
