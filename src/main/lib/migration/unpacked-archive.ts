// An unpacked backup or share file: its manifest, and those of its parts that can be imported.
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AttachedPathCheck, MigrationComponent, MigrationMode } from "@velmora/shared/types/migration.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { awayDisks, requireDisk } from "../storage/away-disks.ts";
import { toPortableName } from "../storage/folder-name.ts";
import { statusOf } from "../storage/folder-trees.ts";
import {
  COMPONENTS_BY_MODE,
  ENTRIES,
  isOfRepository,
  isPortableAgentSession,
  isSafeSessionId,
  listOf,
  type MigrationManifest,
  type MigrationWorkspaceEntry,
  normalizeManifest,
  readJsonRecord,
  textsOf,
  WORKSPACE_ENTRIES,
} from "./archive-format.ts";
import { ArchiveThread } from "./archive-thread.ts";
import type { MigrationFileFormat } from "./migration-file-format.ts";
import type { BackupMemory, MigrationNeeds } from "./migration-needs.ts";

export interface UnpackedArchive {
  tempDir: string;
  mode: MigrationMode;
  /** The projects of teams are left out. */
  manifest: MigrationManifest;
  /** The components that are imported. */
  components: MigrationComponent[];
  /** Whether the file contained a Git repository, which is left out. */
  hadRepository: boolean;
  /** Names that aren't possible on this system. */
  skippedEntries: string[];
  /** True for an older file that doesn't say which product has written it. */
  legacySourceUnknown: boolean;
}

export async function unpackArchive(
  filePath: string,
  { mode, generation }: MigrationFileFormat,
  tempDir: string,
): Promise<UnpackedArchive> {
  await requireDisk(filePath);
  await using thread = new ArchiveThread();
  const leftOut = await thread.ask("unpack", filePath, tempDir);
  const stored = await readJsonRecord(join(tempDir, ENTRIES.manifest));
  if (!stored) throw new Error("无效的迁移文件：缺少或无法解析 manifest.json");
  const manifest = normalizeManifest(stored, mode);
  const legacySourceUnknown = stored.edition === undefined;
  if (!legacySourceUnknown && stored.edition !== "personal") throw new Error("此备份来自其他产品版本，不能导入个人版");
  if (legacySourceUnknown && generation === "velmora-personal") throw new Error("个人版备份缺少产品标识");
  return {
    tempDir,
    mode,
    manifest: { ...manifest, workspaces: manifest.workspaces.filter(({ sourceKind }) => sourceKind !== "project") },
    components: COMPONENTS_BY_MODE[mode]
      .filter((component) => component === "files" || manifest.components.includes(component))
      .filter((component) => component !== "mcp" || !legacySourceUnknown),
    hadRepository: leftOut.some(isOfRepository),
    skippedEntries: leftOut.filter((name) => !isOfRepository(name)),
    legacySourceUnknown,
  };
}

// --- Workspaces ------------------------------------------------------------------------------------------------------

export function workspaceSourceDir({ tempDir, manifest }: UnpackedArchive, entry: MigrationWorkspaceEntry): string {
  return manifest.layout === "v1" ? tempDir : join(tempDir, ENTRIES.workspace(entry.workspaceSlug));
}

/**
 * The name goes first: Chinese characters don't get into a slug, so "采购 2026" may have the one that "销售 2026" has on another
 * computer.
 */
export function findLocalMatch(entry: MigrationWorkspaceEntry, local: readonly AgentWorkspace[]) {
  const own = local.filter(({ sourceKind }) => sourceKind !== "project");
  const wanted = toPortableName(entry.workspaceSlug);
  return own.find(({ name }) => name === entry.workspaceName) ?? own.find(({ slug }) => slug === wanted);
}

/** Undefined if servers aren't imported, or if the workspace has no list of them. */
export async function readPackedServers(archive: UnpackedArchive, entry: MigrationWorkspaceEntry) {
  if (!archive.components.includes("mcp")) return undefined;
  const config = await readJsonRecord(join(workspaceSourceDir(archive, entry), WORKSPACE_ENTRIES.mcp));
  return isRecord(config?.servers) ? config.servers : undefined;
}

/** The folder with the workspace's files. Undefined if files aren't imported. */
export async function findPackedFiles(archive: UnpackedArchive, entry: MigrationWorkspaceEntry) {
  if (!archive.components.includes("files") || archive.manifest.layout !== "v2") return undefined;
  const folder = join(workspaceSourceDir(archive, entry), WORKSPACE_ENTRIES.files);
  return (await isFolder(folder)) ? folder : undefined;
}

export const isFolder = async (path: string) => (await statusOf(path))?.isDirectory() === true;

// --- Sessions --------------------------------------------------------------------------------------------------------

/** Checks only the ids. The session store checks the other fields. */
export async function importedSessions({ tempDir, components }: UnpackedArchive) {
  const index = components.includes("sessions") ? await readJsonRecord(join(tempDir, ENTRIES.sessionIndex)) : undefined;
  const sessions = listOf(index?.sessions).filter(
    (session): session is AgentSessionMeta =>
      isRecord(session) && isSafeSessionId(session.id) && isPortableAgentSession(session),
  );
  return { sessions, isFirstVersion: index?.version === 1 };
}

export function sessionSourceSlug({ manifest }: UnpackedArchive, session: AgentSessionMeta): string | undefined {
  const { layout, workspaces } = manifest;
  return workspaces.find(({ workspaceId }) => layout === "v1" || workspaceId === session.workspaceId)?.workspaceSlug;
}

// --- What belongs to the person --------------------------------------------------------------------------------------

export const hasPersonalData = (archive: UnpackedArchive) =>
  archive.mode === "personal" && !archive.legacySourceUnknown;

export async function readPersonalBackup(
  archive: UnpackedArchive,
  { memory }: MigrationNeeds,
): Promise<{ agents: unknown[]; memories?: readonly BackupMemory[] }> {
  if (!hasPersonalData(archive)) return { agents: [] };
  const memoryFile = join(archive.tempDir, ENTRIES.memory);
  return {
    agents: listOf((await readJsonRecord(join(archive.tempDir, ENTRIES.agents)))?.agents),
    memories: existsSync(memoryFile) ? memory.read(dirname(memoryFile)) : undefined,
  };
}

export async function readAttachedPaths(archive: UnpackedArchive, entry: MigrationWorkspaceEntry) {
  const path = join(workspaceSourceDir(archive, entry), WORKSPACE_ENTRIES.config);
  const config = archive.mode === "personal" ? await readJsonRecord(path) : undefined;
  return { folders: textsOf(config?.attachedDirectories), files: textsOf(config?.attachedFiles) };
}

export async function checkAttachedPaths(archive: UnpackedArchive): Promise<AttachedPathCheck[]> {
  const paths = new Set<string>();
  for (const entry of archive.manifest.workspaces) {
    const { folders, files } = await readAttachedPaths(archive, entry);
    for (const path of [...folders, ...files]) paths.add(path);
  }
  await awayDisks.ask([...paths]);
  return [...paths].map((path) => {
    const suggested = suggestAttachedPath(path, archive.manifest);
    return { path, exists: findAttached(path, suggested) !== undefined, ...(suggested && { suggested }) };
  });
}

/** Its place on this machine. What lies on a disk that is away may be there; what can't be opened isn't. */
export const findAttached = (path: string, suggested?: string): string | undefined =>
  [path, suggested].find((place) => place !== undefined && (existsSync(place) || awayDisks.isAway(place)));

/** Suggests the same path below this person's home folder, if the systems are of the same kind. */
export function suggestAttachedPath(
  path: string,
  { sourceHomeDir, sourcePlatform }: Pick<MigrationManifest, "sourceHomeDir" | "sourcePlatform">,
  here = { home: homedir(), platform: process.platform },
): string | undefined {
  const isFromWindows = sourcePlatform === "win32";
  if (!sourceHomeDir || isFromWindows !== (here.platform === "win32")) return undefined;
  const separator = isFromWindows ? "\\" : "/";
  if (!path.startsWith(sourceHomeDir + separator)) return undefined;
  const suggestion = join(here.home, ...path.slice(sourceHomeDir.length + 1).split(separator));
  return suggestion === path ? undefined : suggestion;
}
