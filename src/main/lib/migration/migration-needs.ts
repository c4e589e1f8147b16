// What export and import use of the running program.
import type { PersonalMemoryEntry } from "@velmora/shared/types/personal.ts";
import type { SessionIndex } from "../sessions/session-store.ts";

export type BackupMemory = Pick<PersonalMemoryEntry, "id" | "topic" | "content">;

export interface MigrationNeeds {
  sessions: Pick<SessionIndex, "readAgentSessionIndex" | "appendAgentSessions">;
  memory: {
    /** Asks the personal service, and renews the memory's file. Fails when nobody is signed in. */
    refresh(): Promise<{ file: string; entries: readonly BackupMemory[] }>;
    add(entry: BackupMemory): Promise<unknown>;
    /** The memory's file in any folder. Fails for one that is not valid. */
    read(folder: string): readonly BackupMemory[];
  };
}
