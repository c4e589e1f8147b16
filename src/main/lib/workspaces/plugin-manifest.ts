// The names under which a workspace and its skills are known to agents, and the file in the workspace's folder that says so.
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

/** What a skill is called towards the model; outside every workspace its slug alone. */
export function qualifyWorkspaceSkillName(workspaceSlug: string | undefined, skillSlug: string): string {
  return workspaceSlug ? `${workspacePluginName(workspaceSlug)}:${skillSlug}` : skillSlug;
}

/** Every name by which the model may call a skill, the former one included. */
export function acceptedWorkspaceSkillNames(workspaceSlug: string | undefined, skillSlug: string): string[] {
  if (!workspaceSlug) return [skillSlug];
  const former = `${FORMER_PREFIX}${workspaceSlug}:${skillSlug}`;
  return [skillSlug, qualifyWorkspaceSkillName(workspaceSlug, skillSlug), former];
}

/** Writes a missing manifest, and brings the name in an older one up to date. What can't be read stays as it is. */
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
