// The state of the migration of skills to the shared library. Until it is done, the library isn't used.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getSkillLibraryDir } from "../storage/config-paths.ts";
import { isJsonFileDamaged, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";

/** Written before each step, so that after a crash it contains everything that may have been done. */
export interface SkillLibraryMigrationState {
  version: 1;
  status: "in-progress" | "done" | "rolled-back";
  startedAt: number;
  finishedAt?: number;
  /** The skills that were added to the library. */
  installed: string[];
  /** The folders that were moved out of workspaces. */
  moves: { workspaceSlug: string; slug: string; from: string; to: string }[];
  error?: string;
}

export function isSkillLibraryMigrated(): boolean {
  return readSkillLibraryMigrationState()?.status === "done";
}

export function readSkillLibraryMigrationState(read = readJsonFileSafe): SkillLibraryMigrationState | null {
  const isDamaged = isJsonFileDamaged(statePath(), isState);
  const state = read<SkillLibraryMigrationState>(statePath(), { accepts: isState });
  if (!isDamaged || state?.status !== "in-progress") return state;
  // The backup contains this state even if the migration was finished. Undoing it would delete skills that have been
  // used since, so it counts as done.
  const done = { ...state, status: "done" } as const;
  writeSkillLibraryMigrationState(done);
  return done;
}

export function writeSkillLibraryMigrationState(state: SkillLibraryMigrationState): void {
  mkdirSync(getSkillLibraryDir(), { recursive: true });
  writeJsonFileAtomic(statePath(), state);
}

const isState = (value: unknown) => isRecord(value) && typeof value.status === "string";

const statePath = () => join(getSkillLibraryDir(), "migration.json");
