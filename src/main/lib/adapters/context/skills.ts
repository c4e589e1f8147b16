// The skills of a run: which of those found it may use, and how a prompt that names one carries its text.
import { existsSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { parseSkillFrontmatter, splitSkillFile } from "@velmora/shared/utils/capabilities/skill-front-matter.ts";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import type { ResourceDiagnostic, ResourceLoader, Skill } from "../../agent-loop/agent-loop.ts";
import { hasSkillEntry, listSkillSlugs } from "../../skills/skill-folders.ts";
import { isPathWithinRoot, resolveGuardedRealPath } from "../../storage/real-path.ts";

const SKILL_COMMAND_PATTERN = /\/skill:([A-Za-z0-9][A-Za-z0-9._-]*)/g;

/** Marks a skill that the model isn't told of. Only people can name it. */
const ONLY_BY_NAME = /^disable-model-invocation:[ \t]*true[ \t]*\r?$/im;

/** Skills that are useful only with a certain tool. Without that tool, the model isn't told of them. */
const TOOL_OF_SKILL: Readonly<Record<string, string>> = {
  "agent-collaboration": "mcp__collaboration__delegate_agent",
  "computer-routines": "ComputerRunRecipe",
  "find-skills": "mcp__collaboration__create_library_skill",
  "skill-creator": "mcp__collaboration__create_library_skill",
};

interface LoadedSkills {
  skills: Skill[];
  diagnostics: ResourceDiagnostic[];
}

/**
 * Finds the skills in these folders, each of which is a skill or holds several. They are read in the same way as for
 * the program's own lists, and not by the loader, which is slow and drops skills whose front matter isn't strict YAML.
 * Links that lead out of a folder are ignored.
 */
export function createVelmoraSkillsOverride(
  folders: readonly string[],
  tools: readonly { name: string }[] = [],
): () => LoadedSkills {
  const names = new Set([undefined, ...tools.map(({ name }) => name)]);
  const forThisRun = (skill: Skill) =>
    names.has(TOOL_OF_SKILL[basename(skill.baseDir)]) ? skill : { ...skill, disableModelInvocation: true };
  const roots = [...new Set(folders.map(resolveGuardedRealPath))];
  const isAllowed = (path: string) => {
    const real = resolveGuardedRealPath(path);
    return roots.some((root) => isPathWithinRoot(real, root));
  };
  return () => ({
    skills: folders.flatMap(listSkillFolders).filter(isAllowed).flatMap(readSkill).map(forThisRun),
    diagnostics: folders
      .filter((folder) => !existsSync(folder))
      .map((path) => ({ type: "error", message: "Skill path does not exist", path })),
  });
}

function listSkillFolders(folder: string): string[] {
  return hasSkillEntry(folder) ? [folder] : listSkillSlugs(folder).map((slug) => join(folder, slug));
}

function readSkill(baseDir: string): Skill[] {
  const filePath = join(baseDir, "SKILL.md");
  try {
    const text = readFileSync(filePath, "utf8");
    const { name, description = name } = parseSkillFrontmatter(text, basename(baseDir), true);
    const disableModelInvocation = ONLY_BY_NAME.test(splitSkillFile(text).frontMatter ?? "");
    // The loader fills in `sourceInfo` itself.
    return [{ name, description, filePath, baseDir, disableModelInvocation, sourceInfo: undefined as never }];
  } catch (error) {
    console.error(`[Pi SDK] Skill 读取失败: ${filePath}`, error);
    return [];
  }
}

/**
 * The prompt with the text of each named skill in front of it. Explicit names count instead of the commands ("/skill:"
 * and a name) in the text. Call it once for a prompt: a second call would put the skills in again.
 */
export async function preparePromptWithVelmoraSkills(
  loader: Pick<ResourceLoader, "reload" | "getSkills">,
  prompt: string,
  mentions: readonly string[] = [],
): Promise<string> {
  const names = mentions.length > 0 ? mentions : extractSkillCommandNames(prompt);
  if (names.length === 0) return prompt;
  // Reads the skills again, since some may have been added or changed during the run.
  await loader.reload();
  const known = buildSkillLookup(loader.getSkills().skills);
  const wanted = new Map<string, Skill>();
  for (const name of names) {
    const skill = known.get(name);
    if (skill && !wanted.has(skill.name)) wanted.set(skill.name, skill);
  }
  const blocks = await Promise.all([...wanted.values()].map(formatSkillForPrompt));
  return [...blocks.filter((block) => block !== undefined), prompt].join("\n\n");
}

export function extractSkillCommandNames(text: string): string[] {
  return [...new Set([...text.matchAll(SKILL_COMMAND_PATTERN)].map((match) => match[1]!))];
}

/** A skill answers to its name and to the name of its folder. The first skill of a name keeps it. */
function buildSkillLookup(skills: readonly Skill[]): Map<string, Skill> {
  const lookup = new Map<string, Skill>();
  for (const skill of skills) {
    for (const alias of [skill.name, basename(skill.baseDir), basename(dirname(skill.filePath))]) {
      if (alias && !lookup.has(alias)) lookup.set(alias, skill);
    }
  }
  return lookup;
}

async function formatSkillForPrompt(skill: Skill): Promise<string | undefined> {
  try {
    const body = splitSkillFile(await readFile(skill.filePath, "utf8")).body.trim();
    const name = escapeMarkup(skill.name);
    const location = escapeMarkup(skill.filePath);
    return `<skill name="${name}" location="${location}">\nReferences are relative to ${skill.baseDir}.\n\n${body}\n</skill>`;
  } catch (error) {
    console.error(`[Pi SDK] Skill 展开失败: ${skill.filePath}`, error);
    return undefined;
  }
}
