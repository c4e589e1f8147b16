// The names and descriptions of the skills that are part of the program.
import { DEFAULT_SKILLS, findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { SkillMeta } from "@velmora/shared/types/skill.ts";

export function skillDisplayInfo(skill: SkillMeta, isBuiltin: boolean): { name: string; description: string } {
  const known = isBuiltin ? findDefaultSkill(skill.slug) : undefined;
  return known ?? { name: skill.name, description: skill.description || "暂无描述" };
}

export function builtinSkillGroup(slug: string): string | undefined {
  return findDefaultSkill(slug)?.group;
}

/** Only for display. It also changes paths and commands, so the result must never be saved. */
export function localizeBuiltinSkillText(skill: SkillMeta, isBuiltin: boolean, text: string): string {
  if (!isBuiltin || !findDefaultSkill(skill.slug)) return text;
  const reworded = text.replaceAll("Chat 模式", "当前工作").replaceAll("Chat 工具", "工具");
  return Object.entries(DEFAULT_SKILLS).reduce((shown, [slug, { name }]) => shown.replaceAll(slug, name), reworded);
}
