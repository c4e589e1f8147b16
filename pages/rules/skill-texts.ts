import { findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { SkillMeta } from "@velmora/shared/types/skill.ts";

/** A skill that came with the program goes by its catalogue name everywhere, until the person edits it. */
export function withCatalogTexts<Skill extends SkillMeta & { edited?: boolean }>(
  skill: Skill,
  isDefault = true,
): Skill {
  const known = isDefault && !skill.edited ? findDefaultSkill(skill.slug) : undefined;
  return known ? { ...skill, name: known.name, description: known.description } : skill;
}
