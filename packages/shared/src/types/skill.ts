// Skills: folders whose "SKILL.md" tells an agent how to do one kind of work. A workspace has skills of its own; the
// skill library holds those that all workspaces and specialists share.

export type LibrarySkillOrigin = "default" | "market" | "workspace" | "imported";

/** The record that an imported skill keeps of where it came from (".source.json" in its folder). */
export interface SkillImportSource {
  sourceWorkspaceSlug: string;
  sourceWorkspaceName: string;
  /** ISO 8601 time of the first import. */
  importedAt: string;
  /** Version of the source when it was last copied. */
  sourceVersion: string;
  /** The fingerprint of that copy. Older records have none. */
  contentHash?: string;
}

/** One skill as every listing gives it. */
export interface SkillMeta {
  /** The name of the skill's folder, which identifies it inside its workspace or the library. */
  slug: string;
  name: string;
  enabled: boolean;
  description?: string;
  group?: string;
  icon?: string;
  version?: string;
  importSource?: SkillImportSource;
  /** Only on imported skills whose source still exists: the source has a newer version. */
  hasUpdate?: boolean;
}

/** A skill of the library, as its own list gives it. */
export interface LibrarySkillMeta extends SkillMeta {
  origin: LibrarySkillOrigin;
  /** Its content was changed in the library after it was added. */
  edited?: boolean;
}

/** A library skill as a workspace may use it; `enabled` says whether it is on there. */
export interface UsableLibrarySkill extends SkillMeta {
  /** Whether the skill is on in the library itself. */
  libraryEnabled: boolean;
  edited?: boolean;
}

/** One skill in the library's "index.json". */
export interface LibrarySkillEntry {
  slug: string;
  /** When off, no workspace and no specialist loads the skill. */
  enabled: boolean;
  origin: LibrarySkillOrigin;
  version?: string;
  /** Fingerprint of the content as it came from its origin; another one means that the user changed the skill. */
  contentHash?: string;
  addedAt: number;
  updatedAt: number;
  edited?: boolean;
}

/** The skills of another workspace, offered for import. */
export interface WorkspaceSkillGroup {
  workspaceName: string;
  workspaceSlug: string;
  skills: SkillMeta[];
}

export interface SkillImportSelection {
  /** The workspace to copy from. */
  sourceSlug: string;
  skillSlug: string;
}

export interface BulkImportItem {
  slug: string;
  name: string;
  status: "imported" | "skipped" | "failed";
  /** Why the skill was skipped or failed. */
  reason?: string;
}

export interface BulkImportSummary {
  imported: number;
  skipped: number;
  failed: number;
  /** In the order in which the skills were asked for. */
  items: BulkImportItem[];
}

// Editing the files of a skill, or of a workspace's memory

/** Paths are relative to the folder shown, with "/" on every platform. */
export type FileTreeNode =
  | { type: "directory"; name: string; relativePath: string; children: FileTreeNode[] }
  | { type: "file"; name: string; relativePath: string; size: number; isText: boolean };

export interface FileReadResult {
  relativePath: string;
  isText: boolean;
  size: number;
  /** Absent for a file that isn't text. */
  content?: string;
}
