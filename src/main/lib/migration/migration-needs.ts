// What export and import use of the running program.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { PersonalMemoryEntry } from "@velmora/shared/types/personal.ts";
import type { SessionIndex } from "../sessions/session-store.ts";

export type BackupMemory = Pick<PersonalMemoryEntry, "id" | "topic" | "content">;

export interface MigrationNeeds {
  sessions: Pick<SessionIndex, "readAgentSessionIndex" | "appendAgentSessions">;
  /** What a run in progress has said that is not in its transcript yet. */
  liveMessages(sessionId: string): SDKMessage[];
  memory: {
    /** Gets the memories from the personal service and writes them to the file. Fails if nobody is signed in. */
    refresh(): Promise<{ file: string; entries: readonly BackupMemory[] }>;
    add(entry: BackupMemory): Promise<unknown>;
    /** Reads a file of memories in any folder. Fails if it isn't valid. */
    read(folder: string): readonly BackupMemory[];
  };
}
