// Where the agent's memory of a session lies. It has the same words as the transcript.
import { basename, join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { getSdkSessionsDir } from "../storage/config-paths.ts";
import { isFolderName } from "../storage/folder-name.ts";
import { readMemoryHeader } from "../storage/memory-header.ts";

/** The session that needs each memory, by the memory's id. Empty if there are several. */
type Users = ReadonlyMap<string, string>;

/** What only this session has of the agent loop. */
export interface OwnMemory {
  id: string;
  loopIds: readonly string[];
  /** The names of its files, without their ending. */
  memories: readonly string[];
}

const nameOf = (file: string) => basename(file, ".jsonl");
/** The time comes first in a file's name. */
const loopIdIn = (name: string) => name.replace(/^[^_]*_/, "");

/** The ids under which the agent loop, or the retired one, knows the session. */
export function loopIdsOf(session: AgentSessionMeta): string[] {
  const { sdkSessionId, forkSourceSdkSessionId, piSessionFile = "", leftMemories = [] } = session;
  const inFiles = [piSessionFile, ...leftMemories].map((file) => loopIdIn(nameOf(file)));
  return [sdkSessionId, forkSourceSdkSessionId, ...inFiles].filter(isFolderName);
}

export function usersOfMemories(sessions: readonly AgentSessionMeta[]): Users {
  const users = new Map<string, string>();
  for (const session of sessions) {
    for (const loopId of loopIdsOf(session)) {
      const { id } = session;
      users.set(loopId, (users.get(loopId) ?? id) === id ? id : "");
    }
  }
  return users;
}

export function ownMemoryOf(session: AgentSessionMeta, users: Users): OwnMemory {
  const { id, piSessionFile = "", leftMemories = [] } = session;
  const isOwn = (loopId: string) => (users.get(loopId) ?? id) === id;
  const memories = new Set<string>();
  // A conversation that was cut back goes on in a new file, which names the earlier one.
  for (const last of [piSessionFile, ...leftMemories]) {
    for (let name = nameOf(last); name && isOwn(loopIdIn(name)) && !memories.has(name); ) {
      memories.add(name);
      const { parentSession } = readMemoryHeader(join(getSdkSessionsDir(), `${name}.jsonl`));
      name = typeof parentSession === "string" ? nameOf(parentSession) : "";
    }
  }
  return { id, loopIds: [...new Set(loopIdsOf(session).filter(isOwn))], memories: [...memories] };
}
