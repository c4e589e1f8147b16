import { findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { LibrarySkillOrigin, SkillMeta } from "@velmora/shared/types/skill.ts";

/**
 * A skill that came with the program is shown with its name and description in the catalogue. If the person has edited it,
 * only the name of its folder is replaced.
 */
export function withCatalogTexts<Skill extends SkillMeta & { edited?: boolean; origin?: LibrarySkillOrigin }>(
  skill: Skill,
): Skill {
  const known = skill.isBuiltin || skill.origin === "default" ? findDefaultSkill(skill.slug) : undefined;
  if (!known) return skill;
  if (!skill.edited) return { ...skill, name: known.name, description: known.description };
  return skill.name === skill.slug ? { ...skill, name: known.name } : skill;
}
