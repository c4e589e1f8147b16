// Prepares the skill library at each start.
import { getSkillLibraryDir, getSkillLibrarySkillsDir } from "../storage/config-paths.ts";
import { syncDefaultSkillsIntoLibrary } from "./default-skill-sync.ts";
import { rollBackUnfinishedMigration, runSkillLibraryMigration } from "./library-migration.ts";
import { isSkillLibraryMigrated } from "./library-state.ts";
import { removeStagedSkills, restoreReplacedSkills } from "./skill-replacement.ts";

/**
 * Call it for the signed-in account after its default workspace was created and the skills of all workspaces were
 * tidied. Without `previewEnabled`, no skills are moved.
 */
export function ensureSkillLibraryForActiveScope({ previewEnabled }: { previewEnabled: boolean }): void {
  restoreReplacedSkills(getSkillLibrarySkillsDir());
  removeStagedSkills(getSkillLibraryDir());
  if (!isSkillLibraryMigrated()) {
    if (previewEnabled) runSkillLibraryMigration();
    else rollBackUnfinishedMigration();
  }
  if (!isSkillLibraryMigrated()) return;
  const result = syncDefaultSkillsIntoLibrary();
  if (Object.values(result).some((slugs) => slugs.length > 0)) {
    console.log("[能力库] 内置技能同步:", JSON.stringify(result));
  }
}
