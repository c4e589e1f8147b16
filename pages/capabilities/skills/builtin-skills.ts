// How the skills that come with the program are shown.
import { DEFAULT_SKILLS, findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { SkillMeta } from "@velmora/shared/types/skill.ts";

export function skillDisplayInfo(skill: SkillMeta, isBuiltin: boolean): { name: string; description: string } {
  const known = isBuiltin ? findDefaultSkill(skill.slug) : undefined;
  return known ?? { name: skill.name, description: skill.description || "暂无描述" };
}

export function builtinSkillGroup(slug: string): string | undefined {
  return findDefaultSkill(slug)?.group;
}

/** For display only: it also replaces inside paths and commands, so its result must never be saved. */
export function localizeBuiltinSkillText(skill: SkillMeta, isBuiltin: boolean, text: string): string {
  if (!isBuiltin || !findDefaultSkill(skill.slug)) return text;
  const reworded = text.replaceAll("Chat 模式", "当前工作").replaceAll("Chat 工具", "工具");
  return Object.entries(DEFAULT_SKILLS).reduce((shown, [slug, { name }]) => shown.replaceAll(slug, name), reworded);
}
