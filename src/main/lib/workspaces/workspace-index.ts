// The list of workspaces, which people know as projects. It is stored in "agent-workspaces.json", and only changed by the
// files in this folder.

import { existsSync, mkdirSync } from "node:fs";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import * as z from "zod";
import { Emitter } from "../../../host/emitter.ts";
import { getAgentWorkspacesIndexPath } from "../storage/config-paths.ts";
import { isFolderName } from "../storage/folder-name.ts";
import { renameWithRetry } from "../storage/fs-retry.ts";
import { defineFields } from "../storage/record-fields.ts";
import { defineRecordList } from "../storage/record-list.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { findLostWorkspaces } from "./lost-workspaces.ts";
import { workspacePath } from "./workspace-paths.ts";

const INDEX_VERSION = 2;

interface WorkspaceIndex {
  /** Missing in files of the first version. */
  version?: number;
  workspaces: AgentWorkspace[];
}

const LIST = defineRecordList<AgentWorkspace>(
  "workspaces",
  z.looseObject({ id: z.string(), slug: z.custom<string>(isFolderName) }),
);

const FIELDS = defineFields<AgentWorkspace>("项目", {
  id: "text",
  name: "text",
  slug: "text",
  projectRootPath: "text",
  projectRootStatus: "text",
  createdAt: "number",
  updatedAt: "number",
  externalPath: "text",
  sourceKind: "text",
  projectId: "text",
  principalId: "text",
  companyId: "text",
  cloudWorkspaceId: "text",
  projectName: "text",
  projectStatus: "text",
  projectTarget: "any",
});

/** Whether the list had to be restored since the program's start. */
let wasRebuilt = false;
export const wasWorkspaceListRebuilt = () => wasRebuilt;

// --- Looking ---------------------------------------------------------------------------------------------------------

/** In the order that people see and can change. */
export function listAgentWorkspaces(): AgentWorkspace[] {
  const stored = readJsonFileSafe<WorkspaceIndex>(getAgentWorkspacesIndexPath(), {
    accepts: LIST.accepts,
    complete: completeIndex,
  });
  // The same object as long as the file hasn't changed. Most requests ask for the list several times.
  const index = (stored && soundIndexes.get(stored)) ?? soundIndex(stored);
  if (stored) soundIndexes.set(stored, index);
  return isCurrent(index) ? [...index.workspaces] : readWorkspacesForChange();
}

const soundIndexes = new WeakMap<WorkspaceIndex, WorkspaceIndex>();

/** The one that was changed last comes first. */
export function listAgentWorkspacesByUpdatedAt(): AgentWorkspace[] {
  return listAgentWorkspaces().sort((one, other) => other.updatedAt - one.updatedAt);
}

export function getAgentWorkspace(id: string): AgentWorkspace | undefined {
  return listAgentWorkspaces().find((workspace) => workspace.id === id);
}

export function getAgentWorkspaceBySlug(slug: string): AgentWorkspace | undefined {
  return listAgentWorkspaces().find((workspace) => workspace.slug === slug);
}

/**
 * The folder with the workspace's files: one of the person's, or the workspace's own, which is created if necessary.
 */
export function getWorkspaceFilesPath(slug: string): string {
  const folder = resolveWorkspaceFilesPath(slug);
  if (folder === ownFilesPath(slug)) mkdirSync(folder, { recursive: true });
  return folder;
}

/** The same, but doesn't create the folder. */
export function resolveWorkspaceFilesPath(slug: string): string {
  const workspace = getAgentWorkspaceBySlug(slug);
  return workspace?.externalPath ?? workspace?.projectRootPath ?? ownFilesPath(slug);
}

const ownFilesPath = (slug: string) => workspacePath(slug, "workspace-files");

// --- Changing --------------------------------------------------------------------------------------------------------

/**
 * For a change that is saved with `writeWorkspaces`. There must be no `await` in between. Fails if the file can't be
 * read.
 */
export function readWorkspacesForChange(): AgentWorkspace[] {
  const index = soundIndex(
    readJsonFileForUpdate(getAgentWorkspacesIndexPath(), {
      accepts: LIST.accepts,
      rebuild: rebuildIndex,
      complete: completeIndex,
    }),
  );
  if (!isCurrent(index)) {
    activateSkillCreators(index.workspaces);
    writeWorkspaces(index.workspaces);
    console.log(`[Agent 工作区] 项目索引已从版本 ${index.version ?? 1} 迁移到版本 ${INDEX_VERSION}`);
  }
  return index.workspaces;
}

const events = new Emitter<{ changed: (workspaces: readonly AgentWorkspace[]) => void }>();

/** The listener gets all workspaces after each change. */
export function onWorkspacesChanged(listener: (workspaces: readonly AgentWorkspace[]) => void): () => void {
  return events.on("changed", listener);
}

export function writeWorkspaces(workspaces: readonly AgentWorkspace[]): void {
  for (const workspace of workspaces) FIELDS.assert(workspace);
  try {
    // `flush` waits for the disk. The file is seldom written, and losing it in a power cut would separate all sessions
    // from their workspaces.
    writeJsonFileAtomic(getAgentWorkspacesIndexPath(), { version: INDEX_VERSION, workspaces }, { flush: true });
  } catch (error) {
    console.error("[Agent 工作区] 写入索引文件失败:", error);
    throw new Error("写入项目配置索引失败", { cause: error });
  }
  events.emit("changed", workspaces);
}

function soundIndex(index: WorkspaceIndex | null): WorkspaceIndex {
  if (!index) return { version: INDEX_VERSION, workspaces: [] };
  const sound = index.workspaces.map((stored) => FIELDS.dropBad(stored));
  return { ...index, workspaces: sound.map((workspace) => ({ ...workspace, name: workspace.name ?? workspace.slug })) };
}

function rebuildIndex(damaged: string): WorkspaceIndex | null {
  const workspaces = findLostWorkspaces(LIST.findWhole(damaged));
  if (workspaces.length === 0) return null;
  wasRebuilt = true;
  return { version: INDEX_VERSION, workspaces };
}

/** The backup may lack the latest workspace. */
function completeIndex(backup: WorkspaceIndex, damaged: string): WorkspaceIndex {
  const whole = LIST.findWhole(damaged);
  const older = backup.workspaces.filter(({ id }) => !whole.some((workspace) => workspace.id === id));
  const found = findLostWorkspaces([...whole, ...older]);
  wasRebuilt = true;
  return found.length > 0 ? { ...backup, workspaces: found } : backup;
}

function isCurrent({ version = 1 }: WorkspaceIndex): boolean {
  return version >= INDEX_VERSION;
}

/** Switches on a skill that was off by mistake in the first version. */
function activateSkillCreators(workspaces: readonly AgentWorkspace[]): void {
  for (const { slug } of workspaces) {
    const from = workspacePath(slug, "skills-inactive", "skill-creator");
    const to = workspacePath(slug, "skills", "skill-creator");
    if (!existsSync(from) || existsSync(to)) continue;
    try {
      mkdirSync(workspacePath(slug, "skills"), { recursive: true });
      renameWithRetry(from, to);
      console.log(`[Agent 工作区] 已启用 skill-creator: ${slug}`);
    } catch (error) {
      console.error(`[Agent 工作区] 启用 skill-creator 失败: ${slug}`, error);
    }
  }
}

// --- Slugs -----------------------------------------------------------------------------------------------------------

/** Names that aren't possible on Windows. */
const WINDOWS_RESERVED_SLUGS = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])$/;

/**
 * Finds a name for a new workspace's folder. If the workspace's name has no Latin letters or digits, the time is used.
 */
export function slugify(name: string, taken: ReadonlySet<string>, now = Date.now()): string {
  const letters = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  const base =
    letters === "" ? `workspace-${now}` : WINDOWS_RESERVED_SLUGS.test(letters) ? `workspace-${letters}` : letters;
  let slug = base;
  for (let count = 1; taken.has(slug); count++) slug = `${base}-${count}`;
  return slug;
}
