// Creates, renames, sorts and deletes workspaces. A new folder is created before its record, and when deleting, the
// record is removed first. After each `await`, the list is read again.
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import type { AgentWorkspace, CreateWorkspaceInput } from "@velmora/shared/types/workspace.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { copyDefaultSkills, getDefaultSkillSlugs } from "../skills/workspace-default-skills.ts";
import { discardFolder } from "../storage/discarded-folders.ts";
import { ensurePluginManifest } from "../workspaces/plugin-manifest.ts";
import { seedWorkspaceProjectFile } from "../workspaces/project-file.ts";
import {
  checkProjectRootStatus,
  validateProjectRoot,
  withProjectRootStatus,
} from "../workspaces/project-root-status.ts";
import { readWorkspacesForChange, slugify, writeWorkspaces } from "../workspaces/workspace-index.ts";
import { DEFAULT_WORKSPACE_NAME, DEFAULT_WORKSPACE_SLUG, workspacePath } from "../workspaces/workspace-paths.ts";

/** A workspace from a backup keeps its slug if possible, so that another import recognises it. */
export async function createAgentWorkspace(input: CreateWorkspaceInput, wantedSlug = ""): Promise<AgentWorkspace> {
  const { name, projectRootPath: chosen } = typeof input === "string" ? { name: input } : input;
  const projectRootPath = chosen ? await validateProjectRoot(chosen) : undefined;
  const workspaces = readWorkspacesForChange();
  refuseTakenName(workspaces, name);
  const taken = new Set(workspaces.map((workspace) => workspace.slug));
  const slug = wantedSlug && !taken.has(wantedSlug) ? wantedSlug : slugify(name, taken);
  const workspace: AgentWorkspace = { ...newRecord(name, slug), ...(projectRootPath && { projectRootPath }) };
  const undo = prepareFolder(slug);
  try {
    writeWorkspaces([workspace, ...workspaces]);
  } catch (error) {
    undo();
    throw error;
  }
  return projectRootPath ? { ...workspace, projectRootStatus: "available" } : workspace;
}

function newRecord(name: string, slug: string): AgentWorkspace {
  const now = Date.now();
  return { id: randomUUID(), name, slug, createdAt: now, updatedAt: now };
}

/**
 * Creates the workspace's folders. Returns a function that removes them again, but only those that are new: an earlier
 * workspace may have left its folder with its sessions.
 */
function prepareFolder(slug: string): () => void {
  const created = [
    workspacePath(slug),
    workspacePath(slug, ".claude-plugin"),
    workspacePath(slug, "skills"),
    ...getDefaultSkillSlugs().map((skill) => workspacePath(slug, "skills", skill)),
    workspacePath(slug, "workspace-files"),
  ].filter((path) => !existsSync(path));
  const undo = () => created.forEach(removeQuietly);
  try {
    ensurePluginManifest(slug);
    copyDefaultSkills(slug, { throwOnError: true });
    seedWorkspaceProjectFile(slug);
    return undo;
  } catch (error) {
    console.error(`[Agent 工作区] 创建项目失败: ${slug}`, error);
    undo();
    const reason = errorMessage(error, "初始化项目目录失败");
    throw new Error(`创建项目失败: ${reason}`, { cause: error });
  }
}

function removeQuietly(path: string): void {
  try {
    discardFolder(path);
  } catch (error) {
    console.error(`[Agent 工作区] 删除目录失败: ${path}`, error);
  }
}

export async function updateAgentWorkspace(id: string, { name }: { name: string }): Promise<AgentWorkspace> {
  const workspaces = readWorkspacesForChange();
  const workspace = requireWorkspace(workspaces, id);
  refuseTakenName(workspaces, name, id);
  return withProjectRootStatus(save(workspaces, { ...workspace, name }));
}

/** If the workspace has no folder of the person's yet, it gets this one. */
export async function relinkAgentWorkspaceProjectRoot(id: string, path: string): Promise<AgentWorkspace> {
  const projectRootPath = await validateProjectRoot(path);
  const workspaces = readWorkspacesForChange();
  const workspace = save(workspaces, { ...requireWorkspace(workspaces, id), projectRootPath });
  return { ...workspace, projectRootStatus: "available" };
}

/** Creates an empty folder if the workspace's own one has disappeared. */
export async function restoreAgentWorkspaceProjectRoot(id: string): Promise<AgentWorkspace> {
  const { projectRootPath } = requireWorkspace(readWorkspacesForChange(), id);
  if (!projectRootPath) throw new Error("该项目不是本地项目");
  if ((await checkProjectRootStatus(projectRootPath)) !== "missing") {
    throw new Error("只能恢复已缺失的本地项目根目录");
  }
  const workspace = readWorkspacesForChange().find((candidate) => candidate.id === id);
  if (!workspace) throw new Error("项目已删除，无法恢复原项目根目录");
  if (workspace.projectRootPath !== projectRootPath) throw new Error("项目根目录已变更，请重试恢复操作");
  await mkdir(projectRootPath, { recursive: true });
  return { ...workspace, projectRootStatus: "available" };
}

/** Fails if the workspace can't be deleted. Call it before deleting its sessions. */
export function requireDeletableWorkspace(id: string): AgentWorkspace {
  const workspaces = readWorkspacesForChange();
  const workspace = requireWorkspace(workspaces, id);
  if (workspace.slug === DEFAULT_WORKSPACE_SLUG) throw new Error("默认项目不能删除");
  if (workspaces.length === 1) throw new Error("至少需要保留一个项目");
  return workspace;
}

/** Removes the record and the workspace's own folder, but never a project folder of the person's. */
export function deleteAgentWorkspace(id: string): void {
  const { slug } = requireDeletableWorkspace(id);
  writeWorkspaces(readWorkspacesForChange().filter((workspace) => workspace.id !== id));
  removeQuietly(workspacePath(slug));
}

/** Workspaces that aren't in the list follow in their present order. */
export function reorderAgentWorkspaces(orderedIds: readonly string[]): AgentWorkspace[] {
  const workspaces = readWorkspacesForChange();
  const named = [...new Set(orderedIds)].flatMap((id) => workspaces.find((workspace) => workspace.id === id) ?? []);
  const reordered = [...named, ...workspaces.filter((workspace) => !named.includes(workspace))];
  writeWorkspaces(reordered);
  return reordered;
}

/** Called at start, and when a workspace is needed and there is none. */
export function ensureDefaultWorkspace(): AgentWorkspace {
  const workspaces = readWorkspacesForChange();
  let workspace = workspaces.find(({ slug }) => slug === DEFAULT_WORKSPACE_SLUG);
  ensurePluginManifest(DEFAULT_WORKSPACE_SLUG);
  if (!workspace) {
    workspace = newRecord(DEFAULT_WORKSPACE_NAME, DEFAULT_WORKSPACE_SLUG);
    copyDefaultSkills(DEFAULT_WORKSPACE_SLUG);
    seedWorkspaceProjectFile(DEFAULT_WORKSPACE_SLUG);
    writeWorkspaces([...workspaces, workspace]);
    console.log("[Agent 工作区] 已创建默认项目");
  }
  return workspace;
}

function requireWorkspace(workspaces: readonly AgentWorkspace[], id: string): AgentWorkspace {
  const workspace = workspaces.find((candidate) => candidate.id === id);
  if (!workspace) throw new Error(`项目不存在: ${id}`);
  return workspace;
}

function refuseTakenName(workspaces: readonly AgentWorkspace[], name: string, ownId?: string): void {
  const isTaken = workspaces.some((workspace) => workspace.name === name && workspace.id !== ownId);
  if (isTaken) throw new Error(`项目名称「${name}」已存在`);
}

/** Keeps the workspace's position in the order. */
function save(workspaces: readonly AgentWorkspace[], changed: AgentWorkspace): AgentWorkspace {
  const workspace = { ...changed, updatedAt: Date.now() };
  writeWorkspaces(workspaces.map((candidate) => (candidate.id === workspace.id ? workspace : candidate)));
  return workspace;
}
