import { findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { SkillMeta } from "@velmora/shared/types/skill.ts";

/**
 * A skill that came with the program is shown with its name and description in the catalogue, unless the person has
 * edited it.
 */
export function withCatalogTexts<Skill extends SkillMeta & { edited?: boolean }>(
  skill: Skill,
  isDefault = true,
): Skill {
  const known = isDefault && !skill.edited ? findDefaultSkill(skill.slug) : undefined;
  return known ? { ...skill, name: known.name, description: known.description } : skill;
}
