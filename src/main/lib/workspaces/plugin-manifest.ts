// The names of a workspace and its skills for agents, and the file in the workspace's folder that contains them.
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { legacyPrefix } from "../storage/legacy-data-names.ts";
import { writeTextFileAtomic } from "../storage/safe-file.ts";
import { workspacePath } from "./workspace-paths.ts";

const PREFIX = "velmora-workspace-";
const FORMER_PREFIX = `${legacyPrefix}-workspace-`;

export function workspacePluginName(workspaceSlug: string): string {
  return PREFIX + workspaceSlug;
}

export function isLegacyWorkspacePluginName(name: unknown, workspaceSlug: string): boolean {
  return name === FORMER_PREFIX + workspaceSlug;
}

/** The skill's name for the model. Outside of workspaces this is just its slug. */
export function qualifyWorkspaceSkillName(workspaceSlug: string | undefined, skillSlug: string): string {
  return workspaceSlug ? `${workspacePluginName(workspaceSlug)}:${skillSlug}` : skillSlug;
}

/** All names that the model may use for a skill, including the former one. */
export function acceptedWorkspaceSkillNames(workspaceSlug: string | undefined, skillSlug: string): string[] {
  if (!workspaceSlug) return [skillSlug];
  const former = `${FORMER_PREFIX}${workspaceSlug}:${skillSlug}`;
  return [skillSlug, qualifyWorkspaceSkillName(workspaceSlug, skillSlug), former];
}

/** Creates the file if it is missing, and updates the name in an older one. A file that can't be read isn't changed. */
export function ensurePluginManifest(workspaceSlug: string): void {
  const path = workspacePath(workspaceSlug, ".claude-plugin", "plugin.json");
  const name = workspacePluginName(workspaceSlug);
  if (!existsSync(path)) {
    mkdirSync(dirname(path), { recursive: true });
    write(path, { name, version: "1.0.0" });
    console.log(`[Agent 工作区] 已创建 plugin manifest: ${workspaceSlug}`);
    return;
  }
  let manifest: { name?: unknown } | null;
  try {
    manifest = JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    console.warn(`[Agent 工作区] 读取 plugin manifest 失败，保持原样: ${workspaceSlug}`, error);
    return;
  }
  if (isLegacyWorkspacePluginName(manifest?.name, workspaceSlug)) write(path, { ...manifest, name });
}

function write(path: string, manifest: object): void {
  writeTextFileAtomic(path, JSON.stringify(manifest, null, 2));
}
