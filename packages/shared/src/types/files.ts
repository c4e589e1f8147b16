// Files that pages name, list, choose and read through the core.

/**
 * Sent together with the path of a file. The session and the workspace decide which folders the page may use. Relative
 * paths are searched in `candidateBasePaths`.
 */
export interface FileAccess {
  sessionId?: string;
  workspaceSlug?: string;
  candidateBasePaths?: string[];
  /**
   * True if the page looks for the file by itself, and nobody has clicked on it. Then other computers on the network
   * are only accessed if the session's own folders are there.
   */
  unasked?: boolean;
}

export interface DirectoryEntry {
  name: string;
  /** The absolute path. */
  path: string;
  isDirectory: boolean;
  /** The size in bytes. Only present for files. */
  size?: number;
}

/** A file or folder that was found for the file picker of the composer. */
export interface FileSearchEntry {
  name: string;
  /** The path relative to the searched folder, or an absolute path if the file is outside of it. */
  path: string;
  type: "dir" | "file";
  source: "session" | "workspace";
}

export interface FileSearchResult {
  /** The results of both groups together, beginning with the best one. */
  entries: FileSearchEntry[];
  /** The number of all results, including those that were left out. */
  total: number;
  sessionEntries: FileSearchEntry[];
  workspaceEntries: FileSearchEntry[];
}

export interface FileUpload {
  /** May contain subfolders. */
  filename: string;
  /** The content in base64. */
  data: string;
}

/** Where a file was saved. If another file already had its name, a number was added. */
export interface SavedFile {
  filename: string;
  targetPath: string;
}

export interface SaveFilesToWorkspaceInput {
  workspaceSlug: string;
  files: FileUpload[];
}

export interface SaveFilesToSessionInput extends SaveFilesToWorkspaceInput {
  sessionId: string;
}

export interface PickedFile {
  filename: string;
  mediaType: string;
  /** The content in base64. */
  data: string;
  size: number;
}

export interface PickedDirectory {
  name: string;
  path: string;
}

/** A file that is too large to be read into memory, so that only its path is passed on. */
export interface LargeFileRef {
  filename: string;
  mediaType: string;
  size: number;
  path: string;
}

export interface SkippedFile {
  filename: string;
  mediaType?: string;
  size?: number;
  path: string;
  reason: "unreadable";
  /** Shown to the user. */
  message: string;
}

/** The result of a file dialog. The last two fields are only present if they aren't empty. */
export interface FilePickResult {
  files: PickedFile[];
  largeFiles?: LargeFileRef[];
  skippedFiles?: SkippedFile[];
}

export interface FileOrFolderPickResult extends FilePickResult {
  directories: PickedDirectory[];
}

export interface PathTypes {
  directories: string[];
  files: string[];
}

/** A picture or video that was used in a session. */
export interface SessionMediaEntry {
  /** The hash of the file's content, in lower-case hex. */
  sha256: string;
  localPath: string;
  filename: string;
  mediaType: string;
  size: number;
  /** The id of the copy in the cloud, and when that copy is deleted. */
  assetId?: string;
  expiresAt?: string;
  /** Why the last upload has failed. */
  error?: string;
  /** Whether `localPath` still exists. */
  localAvailable: boolean;
}

export interface DefaultAppInfo {
  name: string;
  appPath: string;
  iconDataUrl: string;
}

export interface InstalledEditor {
  name: string;
  path: string;
}

// Previews

export interface FoundFile {
  resolvedPath: string;
  /** Changes whenever the file is written. */
  stamp: string;
}

export interface ResolvedFile extends FoundFile {
  /** The "velmora-file" address under which the page can load the file. */
  url: string;
}

export interface ResolvedTextFile extends FoundFile {
  /** The text, including the byte-order mark if the file has one. */
  content: string;
  /** True if the file is longer than `content`, which then has the requested length. */
  isCut?: true;
  /** True if the file isn't valid UTF-8. Saving the text would also change other bytes. */
  isNotUtf8?: true;
  /** True if the file doesn't contain text. `content` is then empty. */
  isBinary?: true;
}

export interface TextToSave {
  filePath: string;
  content: string;
  access?: FileAccess;
  /** True to create the file if it doesn't exist. The path must then be absolute, and its folder must exist. */
  mayCreate?: boolean;
  /** The stamp of the file that the text is meant to replace. If the file has been written since, nothing is saved. */
  stamp?: string;
}

export interface PdfPreview {
  /** The address of the page that shows the document. */
  tmpHtmlUrl: string;
}

export interface DocumentHtml {
  resolvedPath: string;
  html: string;
}

export interface OfficePreview extends DocumentHtml {
  kind: "spreadsheet" | "presentation";
  text: string;
}

export interface DetachedPreviewInput {
  sessionId: string;
  filePath: string;
  /** The folder to which the file's path is relative. */
  dirPath: string;
  /** The git repository, for previews that show changes. */
  gitRoot?: string;
  /** True to show only the present version, without the changes. */
  previewOnly?: boolean;
  readOnly?: boolean;
  basePaths?: string[];
  title?: string;
}

/** What a preview window shows. */
export interface DetachedPreviewData extends DetachedPreviewInput {
  id: string;
  title: string;
}

export interface ScreenshotInput {
  /** The HTML of the part that is captured. */
  html: string;
  isDark: boolean;
  /** The width in CSS pixels. If absent, it is 960. */
  width?: number;
  mode: "clipboard" | "file";
  css?: string;
  /** The class names of the page's theme. */
  themeClass?: string;
}

export interface ScreenshotResult {
  success: boolean;
  /** Shown to the user. */
  message: string;
  filePath?: string;
}

/** What the agent's tools for writing and editing files report in their results. */
export interface WrittenFile {
  /** The absolute path, even if the model has named the file differently. */
  path: string;
  existedBefore: boolean;
  /** The earlier text, if it was replaced completely. Absent if it was long, or wasn't text. */
  textBefore?: string;
  /** When the file was last changed before it was written, and when after that. Older transcripts don't have them. */
  timeBefore?: number;
  timeAfter?: number;
}
