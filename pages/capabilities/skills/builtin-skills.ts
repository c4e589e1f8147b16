// The names, descriptions and groups under which the skills that ship with the program are shown.
import { DEFAULT_SKILL_NAMES, type DefaultSkill } from "@velmora/shared/config/default-skill-names.ts";
import type { SkillMeta } from "@velmora/shared/types/skill.ts";

const WAYS = "工作方式";
const TOOLS = "工具与扩展";
const MEMORY = "项目记忆";
const RESULTS = "资料与成果";

const ROWS: [slug: DefaultSkill, group: string, description: string][] = [
  ["agent-collaboration", WAYS, "并行探索多个方向，并对重要结果做交叉检查。"],
  ["automation", WAYS, "安排未来或周期性的工作，并查看执行结果。"],
  ["in-app-browser", TOOLS, "在受管浏览器中打开、阅读和操作网页。"],
  ["velmora-dev-context", MEMORY, "维护开发项目的目标、进度、环境与交接记录。"],
  ["velmora-research-context", MEMORY, "整理实验过程、结果证据与研究结论。"],
  ["velmora-coach", WAYS, "发现重复工作与使用摩擦，建议合适的技能和工作方式。"],
  ["docx", RESULTS, "阅读、创建和修改 Word 文档。"],
  ["xlsx", RESULTS, "读取、整理、分析和生成表格文件。"],
  ["ppt-studio", RESULTS, "先选样式，再制作和修改可编辑PPT。"],
  ["study-explainer", RESULTS, "讲解概念、分步解题，并做成可动手操作的交互网页。"],
  ["pptx", RESULTS, "阅读、编辑和制作演示文稿。"],
  ["pdf", RESULTS, "阅读、提取、修改和生成 PDF 文件。"],
  ["tessivo-ppt-skill", RESULTS, "制作可翻页的网页演示作品。"],
  ["executing-plans", WAYS, "按既定计划推进任务，在关键步骤检查结果。"],
  ["writing-plans", WAYS, "把多步骤工作整理成可执行的计划。"],
  ["find-skills", TOOLS, "查找适合当前任务的技能。"],
  ["skill-creator", TOOLS, "创建、修改和改进可复用的技能。"],
  ["tool-builder", TOOLS, "创建和管理自定义 HTTP 工具。"],
  ["session-cleaner", WAYS, "将工作记录整理成清晰可读的文档。"],
  ["computer-routines", TOOLS, "在 Windows 上快速替换输入框文字、填写文件路径和打开网址。"],
];

export const BUILTIN_SKILL_CATALOG: ReadonlyMap<string, { name: string; group: string; description: string }> = new Map(
  ROWS.map(([slug, group, description]) => [slug, { name: DEFAULT_SKILL_NAMES[slug], group, description }]),
);

export function skillDisplayInfo(skill: SkillMeta, isBuiltin: boolean): { name: string; description: string } {
  const known = isBuiltin ? BUILTIN_SKILL_CATALOG.get(skill.slug) : undefined;
  return known ?? { name: skill.name, description: skill.description || "暂无描述" };
}

/** A skill of the library that came with the program goes by its catalogue name, until the person edits it. */
export function withCatalogTexts<Skill extends SkillMeta & { edited?: boolean }>(
  skill: Skill,
  isDefault: boolean,
): Skill {
  const known = isDefault && !skill.edited ? BUILTIN_SKILL_CATALOG.get(skill.slug) : undefined;
  return known ? { ...skill, name: known.name, description: known.description } : skill;
}

export function builtinSkillGroup(slug: string): string | undefined {
  return BUILTIN_SKILL_CATALOG.get(slug)?.group;
}

/** For display only: it also replaces inside paths and commands, so its result must never be saved. */
export function localizeBuiltinSkillText(skill: SkillMeta, isBuiltin: boolean, text: string): string {
  if (!isBuiltin || !BUILTIN_SKILL_CATALOG.has(skill.slug)) return text;
  const reworded = text.replaceAll("Chat 模式", "当前工作").replaceAll("Chat 工具", "工具");
  return ROWS.reduce((shown, [slug]) => shown.replaceAll(slug, DEFAULT_SKILL_NAMES[slug]), reworded);
}
