// Lists what an import would add, and what exists here already. Changes nothing.
import { join } from "node:path";
import type { BackupImportPreview, ImportWorkspacePreview } from "@velmora/shared/types/migration.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { listSkillDirNames } from "../skills/skill-folders.ts";
import { toPortableName } from "../storage/folder-name.ts";
import { countFiles } from "../storage/folder-trees.ts";
import { listAgentWorkspaces } from "../workspaces/workspace-index.ts";
import { getWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { MANIFEST_VERSION, type MigrationWorkspaceEntry, WORKSPACE_ENTRIES } from "./archive-format.ts";
import type { MigrationNeeds } from "./migration-needs.ts";
import { listCommands } from "./packed-commands.ts";
import { hidesLibrarySkill, listPackedSkills } from "./packed-skills.ts";
import {
  checkAttachedPaths,
  findLocalMatch,
  findPackedFiles,
  importedSessions,
  isFolder,
  readPackedServers,
  readPersonalBackup,
  sessionSourceSlug,
  type UnpackedArchive,
  workspaceSourceDir,
} from "./unpacked-archive.ts";

const MAX_SKIPPED_NAMES = 20;

const IGNORED_COMPONENT_LABELS = new Map([
  ["channels", "模型渠道与密钥"],
  ["chattools", "Chat 工具配置"],
  ["sessions", "Agent 会话"],
]);

/** Occur in old archives. */
const IGNORED_FOLDERS = { "sessions/chat": "Chat 对话", auth: "设备设置与登录信息" };

export async function buildImportPreview(
  archive: UnpackedArchive,
  needs: MigrationNeeds,
): Promise<Omit<BackupImportPreview, "importId">> {
  const { mode, manifest, components, skippedEntries } = archive;
  const { exportedAt, sourcePlatform } = manifest;
  const local = listAgentWorkspaces();
  const sessionSlugs = (await importedSessions(archive)).sessions.map((session) => sessionSourceSlug(archive, session));
  const { agents, memories = [] } = await readPersonalBackup(archive, needs);
  const workspaces: ImportWorkspacePreview[] = [];
  for (const entry of manifest.workspaces) {
    const sessionCount = sessionSlugs.filter((slug) => slug === entry.workspaceSlug).length;
    workspaces.push({ ...(await previewWorkspace(archive, entry, findLocalMatch(entry, local))), sessionCount });
  }
  const commands = agents.flatMap((agent) =>
    isRecord(agent) ? listCommands(`专员「${agent.name}」`, agent.mcpServers) : [],
  );
  for (const entry of manifest.workspaces) {
    commands.push(...listCommands(`项目「${entry.workspaceName}」`, await readPackedServers(archive, entry)));
  }
  return {
    mode,
    manifest: { mode, version: MANIFEST_VERSION, exportedAt, sourcePlatform, components },
    workspaces,
    agentSessionCount: workspaces.reduce((sum, { sessionCount }) => sum + sessionCount, 0),
    ...(mode === "personal" && {
      agentCount: agents.length,
      memoryCount: memories.length,
      memories: memories.map(({ content }) => content),
    }),
    crossPlatform: sourcePlatform !== process.platform,
    commands,
    pathCheckResults: await checkAttachedPaths(archive),
    ignoredItems: await listIgnoredItems(archive),
    skippedFiles: skippedEntries.slice(0, MAX_SKIPPED_NAMES),
    skippedFileCount: skippedEntries.length,
  };
}

async function previewWorkspace(
  archive: UnpackedArchive,
  entry: MigrationWorkspaceEntry,
  match: AgentWorkspace | undefined,
): Promise<Omit<ImportWorkspacePreview, "sessionCount">> {
  const { workspaceId: _id, ...names } = entry;
  const packedSkills = join(workspaceSourceDir(archive, entry), WORKSPACE_ENTRIES.activeSkills);
  const skillNames = archive.components.includes("skills") ? await listPackedSkills(packedSkills) : [];
  const conflictingLibrarySkills: string[] = [];
  for (const name of skillNames) {
    if (await hidesLibrarySkill(archive, join(packedSkills, name))) conflictingLibrarySkills.push(name);
  }
  const mcpServerNames = Object.keys((await readPackedServers(archive, entry)) ?? {});
  const files = await findPackedFiles(archive, entry);
  const folders = ["skills", "skills-inactive"];
  const localSkills = match ? folders.flatMap((folder) => listSkillDirNames(workspacePath(match.slug, folder))) : [];
  const localServers = match ? getWorkspaceMcpConfig(match.slug).servers : {};
  return {
    ...names,
    skillNames,
    mcpServerNames,
    fileCount: files ? await countFiles(files) : 0,
    existsLocally: match !== undefined,
    ...(match && { localWorkspaceId: match.id }),
    projectNotSynced: false,
    conflictingSkills: skillNames.filter(
      (name) => localSkills.includes(toPortableName(name)) || conflictingLibrarySkills.includes(name),
    ),
    conflictingLibrarySkills,
    conflictingMcpServers: mcpServerNames.filter((name) => Object.hasOwn(localServers, name)),
  };
}

async function listIgnoredItems(archive: UnpackedArchive): Promise<string[]> {
  const taken: readonly string[] = archive.components;
  const items = archive.manifest.components
    .filter((component) => !taken.includes(component))
    .map((component) => IGNORED_COMPONENT_LABELS.get(component) ?? component);
  if (archive.legacySourceUnknown) {
    items.push("旧文件无法确认个人版来源，仅导入可移植会话、Skills 和资料；MCP 与账号配置已忽略");
  }
  if (archive.hadRepository) items.push("Git 仓库记录（.git）");
  for (const [folder, label] of Object.entries(IGNORED_FOLDERS)) {
    if (await isFolder(join(archive.tempDir, folder))) items.push(label);
  }
  return [...new Set(items)];
}
