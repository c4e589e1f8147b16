// The skills of a specialist, for its card and its editor.
import type { LibrarySkillView } from "@velmora/shared/types/skill-library.ts";
import type { AgentPersona } from "@velmora/shared/types/specialist.ts";

const NAMED_SKILLS = 4;

type Library = readonly Pick<LibrarySkillView, "slug" | "name" | "enabled">[];

export function describeSpecialistCapabilities(
  { skills, mcpServers = {} }: Pick<AgentPersona, "skills" | "mcpServers">,
  library: Library,
): string {
  if (skills === "all") return "用当前项目的技能和 MCP";
  const servers = Object.keys(mcpServers).length;
  const suffix = servers > 0 ? ` · 自带 ${servers} 个 MCP` : "";
  if (skills.length === 0) return `没有勾选技能${suffix}`;
  const names = skills
    .slice(0, NAMED_SKILLS)
    .map((slug) => library.find((skill) => skill.slug === slug)?.name ?? nameOfMissing(slug));
  return `技能：${names.join("、")}${skills.length > NAMED_SKILLS ? ` 等 ${skills.length} 个` : ""}${suffix}`;
}

/** Lists the skills that can be selected. A disabled or missing skill is only listed while it is selected. */
export function listSkillChoices(library: Library, ticked: readonly string[]): { slug: string; label: string }[] {
  const known = library
    .filter(({ slug, enabled }) => enabled || ticked.includes(slug))
    .map(({ slug, name, enabled }) => ({ slug, label: enabled ? name : `${name}（已停用）` }));
  const missing = ticked.filter((slug) => !library.some((skill) => skill.slug === slug));
  return [...known, ...missing.map((slug) => ({ slug, label: `${nameOfMissing(slug)}（技能库里已没有）` }))];
}

/** The slug of a skill that was written in the program is a random id, which tells people nothing. */
const nameOfMissing = (slug: string): string => (slug.startsWith("my-skill-") ? "已删除的技能" : slug);
