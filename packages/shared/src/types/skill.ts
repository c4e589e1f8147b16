// Skills: folders whose "SKILL.md" tells an agent how to do one kind of work. Each workspace has its own skills. Those
// in the skill library are shared by all workspaces and specialists.

export type LibrarySkillOrigin = "default" | "market" | "workspace" | "imported";

/** Where an imported skill comes from. This is stored in the skill's folder as ".source.json". */
export interface SkillImportSource {
  sourceWorkspaceSlug: string;
  sourceWorkspaceName: string;
  /** The time of the first import, in ISO 8601. */
  importedAt: string;
  /** The version of the source when it was last copied. */
  sourceVersion: string;
  /** The fingerprint of that copy. Absent in older records. */
  contentHash?: string;
}

/** A skill as it appears in lists. */
export interface SkillMeta {
  /** The name of the skill's folder, which identifies it inside its workspace or the library. */
  slug: string;
  name: string;
  enabled: boolean;
  description?: string;
  group?: string;
  icon?: string;
  version?: string;
  /** True for a skill that came with the program. One of the same name may be the person's own. */
  isBuiltin?: true;
  importSource?: SkillImportSource;
  /** True if the source has a newer version. Only present on imported skills whose source still exists. */
  hasUpdate?: boolean;
}

/** A skill of the library, as it appears in the library's own list. */
export interface LibrarySkillMeta extends SkillMeta {
  origin: LibrarySkillOrigin;
  /** True if the content was changed in the library. */
  edited?: boolean;
}

/** A library skill that a workspace can use. `enabled` says whether it is switched on there. */
export interface UsableLibrarySkill extends SkillMeta {
  /** Whether the skill is switched on in the library itself. */
  libraryEnabled: boolean;
  edited?: boolean;
}

/** A skill in the library's "index.json". */
export interface LibrarySkillEntry {
  slug: string;
  /** If false, no workspace and no specialist loads the skill. */
  enabled: boolean;
  origin: LibrarySkillOrigin;
  version?: string;
  /** The fingerprint of the original content. If the present one is different, the user has changed the skill. */
  contentHash?: string;
  addedAt: number;
  updatedAt: number;
  edited?: boolean;
}

/** The skills of another workspace, which can be imported. */
export interface WorkspaceSkillGroup {
  workspaceName: string;
  workspaceSlug: string;
  skills: SkillMeta[];
}

export interface SkillImportSelection {
  /** The workspace from which the skill is copied. */
  sourceSlug: string;
  skillSlug: string;
}

export interface BulkImportItem {
  slug: string;
  name: string;
  status: "imported" | "skipped" | "failed";
  /** Why the skill was skipped, or why it failed. */
  reason?: string;
}

export interface BulkImportSummary {
  imported: number;
  skipped: number;
  failed: number;
  /** The results in the order in which the skills were requested. */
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
