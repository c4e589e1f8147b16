// Moves a session to another workspace, with its folder and with the sessions to which it delegated work.
import { existsSync, readdirSync, readFileSync, rmdirSync } from "node:fs";
import { sep } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { rewriteSourceToDest } from "@velmora/shared/utils/moved-folder.ts";
import { collectSessionTree } from "@velmora/shared/utils/session-tree.ts";
import { renameWhenFree, retryWhileBusy } from "../../../host/busy-files.ts";
import {
  getAgentSessionWorkspacePath,
  getAgentWorkspacePath,
  resolveAgentSessionWorkspacePath,
} from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";
import { renameWithRetry } from "../storage/fs-retry.ts";
import { writeTextFileAtomic } from "../storage/safe-file.ts";
import type { SessionIndex } from "./session-store.ts";
import { refuseIfBound } from "./team-association.ts";
import { fileHolds } from "./transcript-end.ts";
import { transcriptPath } from "./transcripts.ts";

export interface MoveNeeds {
  index: SessionIndex;
  getWorkspaceFilesPath(slug: string): string;
  getAgentWorkspace(id: string): AgentWorkspace | undefined;
  /** Called after a folder was moved, for features that have stored paths of the session's files. */
  onFolderMoved(sessionId: string, source: string, target: string): void;
}

export function moveSessionToWorkspace(
  sessionId: string,
  targetWorkspaceId: string,
  { index, getAgentWorkspace, getWorkspaceFilesPath, onFolderMoved }: MoveNeeds,
): AgentSessionMeta {
  const session = index.getAgentSessionMeta(sessionId);
  if (!session) throw new Error(`工作不存在: ${sessionId}`);
  refuseIfBound(session, "move");
  const target = getAgentWorkspace(targetWorkspaceId);
  if (!target) throw new Error(`目标项目不存在: ${targetWorkspaceId}`);

  const ownFolder = getWorkspaceFilesPath(target.slug);
  const tree = collectSessionTree(index.listAgentSessions(), sessionId);
  const moving = tree.filter(({ workspaceId }) => workspaceId !== target.id);
  for (const moved of moving) {
    const source = moved.workspaceId ? getAgentWorkspace(moved.workspaceId)?.slug : undefined;
    const left = source === undefined ? [] : [getWorkspaceFilesPath(source), moved.activeWorktree?.path ?? ""];
    const hasOtherFolder = source !== undefined && source !== target.slug;
    if (hasOtherFolder) moveFolder(moved.id, source, target.slug, onFolderMoved);
    const newFolder = getAgentSessionWorkspacePath(requireFolderName(target.slug), requireFolderName(moved.id));
    const oldFolder = resolveAgentSessionWorkspacePath(source ?? target.slug, moved.id);
    try {
      index.updateAgentSessionMeta(moved.id, {
        workspaceId: target.id,
        sdkSessionId: undefined,
        // It belongs to the old workspace.
        activeWorktree: undefined,
        ...attachmentsAfterMove(withLeftFolders(moved, left, ownFolder), oldFolder, newFolder),
        archived: moved.archived,
      });
    } catch (error) {
      // Moves the folder back, since the session stays in the old workspace. This may happen on a full disk.
      if (hasOtherFolder) moveFolder(moved.id, target.slug, source, onFolderMoved);
      throw error;
    }
  }
  if (moving.length > 0) {
    console.log(`[Agent 会话] 已迁移会话及子会话到工作区: ${sessionId}（${moving.length} 个）→ ${target.slug}`);
  }
  return index.getAgentSessionMeta(sessionId)!;
}

/**
 * What the agent has written into the old workspace stays there. So its folder is attached to the session, which goes
 * on with these files. The session's own folder moves along. `ownFolder` is that of the new workspace, which needn't be
 * attached any more if the session comes back to it.
 */
function withLeftFolders(session: AgentSessionMeta, folders: readonly string[], ownFolder: string): AgentSessionMeta {
  const { id, attachedDirectories } = session;
  const kept = (attachedDirectories ?? []).filter((folder) => folder !== ownFolder);
  const left = folders.filter((folder) => folder && !kept.includes(folder) && hasChanged(id, folder));
  if (!attachedDirectories && left.length === 0) return session;
  return { ...session, attachedDirectories: [...kept, ...left] };
}

/** Whether the transcript lists a changed file in this folder. */
function hasChanged(sessionId: string, folder: string): boolean {
  const path = transcriptPath(sessionId);
  return existsSync(path) && fileHolds(path, JSON.stringify({ path: folder + sep }).slice(1, -2));
}

/** The session's attachments after the move, since some may be in the folder that was moved. */
export function attachmentsAfterMove(
  { attachedFiles, attachedDirectories }: AgentSessionMeta,
  source: string,
  target: string,
): Pick<AgentSessionMeta, "attachedFiles" | "attachedDirectories"> {
  const follow = (path: string) => rewriteSourceToDest(path, source, target);
  return {
    ...(attachedFiles && { attachedFiles: attachedFiles.map(follow) }),
    ...(attachedDirectories && { attachedDirectories: attachedDirectories.map(follow) }),
  };
}

function moveFolder(
  sessionId: string,
  sourceSlug: string,
  targetSlug: string,
  onFolderMoved: MoveNeeds["onFolderMoved"],
): void {
  const id = requireFolderName(sessionId);
  const source = resolveAgentSessionWorkspacePath(requireFolderName(sourceSlug), id);
  if (!existsSync(source)) return;
  getAgentWorkspacePath(requireFolderName(targetSlug));
  const target = resolveAgentSessionWorkspacePath(targetSlug, id);
  if (existsSync(target)) clearPlace(target);
  renameWithRetry(source, target);
  console.log(`[Agent 会话] 已移动工作目录: ${source} → ${target}`);
  for (const follow of [followFolder, onFolderMoved]) {
    try {
      follow(id, source, target);
    } catch (error) {
      console.error(`[Agent 会话] 会话记录中的工作目录未能更新 (${id}):`, error);
    }
  }
}

/** Changes the folder's path in the transcript, since messages name attachments by their path. */
function followFolder(sessionId: string, source: string, target: string): void {
  const path = transcriptPath(sessionId);
  // Every way to write the folder contains the id. Most transcripts don't name the folder, and a long one takes a while.
  if (!existsSync(path) || !fileHolds(path, sessionId)) return;
  const text = readFileSync(path, "utf8");
  const moved = rewriteSourceToDest(text, source, target);
  if (moved !== text) writeTextFileAtomic(path, moved);
}

/**
 * Makes room for the moved folder, because Windows can't rename a folder to the name of an existing one, not even an
 * empty one.
 */
function clearPlace(folder: string): void {
  if (readdirSync(folder).length === 0) {
    retryWhileBusy(() => rmdirSync(folder));
    console.log(`[Agent 会话] 已清理空目标目录: ${folder}`);
    return;
  }
  // Renamed and not deleted, since it may contain the person's files.
  const aside = `${folder}.replaced-${Date.now()}`;
  renameWhenFree(folder, aside);
  console.warn(`[Agent 会话] 非空目标目录已另存: ${aside}`);
}
