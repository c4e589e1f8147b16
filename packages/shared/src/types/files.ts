// Files as pages name, list, pick and read them through the core.

/**
 * Sent beside a file path. Session and workspace decide which folders the page may reach; relative paths are looked for
 * in the candidate folders.
 */
export interface FileAccess {
  sessionId?: string;
  workspaceSlug?: string;
  candidateBasePaths?: string[];
  /**
   * Set when the page looks for the file by itself, and nobody has clicked on it. Other computers of the network are
   * then left alone, but for the session's own folders.
   */
  unasked?: boolean;
}

export interface DirectoryEntry {
  name: string;
  /** Absolute. */
  path: string;
  isDirectory: boolean;
  /** In bytes; files only. */
  size?: number;
}

/** A file or folder found for the composer's file picker. */
export interface FileSearchEntry {
  name: string;
  /** Relative to the searched root, or absolute when it lies outside. */
  path: string;
  type: "dir" | "file";
  source: "session" | "workspace";
}

export interface FileSearchResult {
  /** Both groups together, best matches first. */
  entries: FileSearchEntry[];
  /** How many there are, including those that were left out. */
  total: number;
  sessionEntries: FileSearchEntry[];
  workspaceEntries: FileSearchEntry[];
}

export interface FileUpload {
  /** May name subfolders. */
  filename: string;
  /** The bytes in base64. */
  data: string;
}

/** Where an uploaded file was saved. Its name has a number added when the wanted one was taken. */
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
  /** The bytes in base64. */
  data: string;
  size: number;
}

export interface PickedDirectory {
  name: string;
  path: string;
}

/** A file too big to be read into memory, handed over by its path. */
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

/** What a file dialog gives. The last two are there only when they aren't empty. */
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

/** A picture or video that a session has met. */
export interface SessionMediaEntry {
  /** Of the file's bytes, in lower-case hex. */
  sha256: string;
  localPath: string;
  filename: string;
  mediaType: string;
  size: number;
  /** The id of the cloud's copy, and when that copy is dropped. */
  assetId?: string;
  expiresAt?: string;
  /** Why the last upload failed. */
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
  /** With its byte-order mark, if it has one. */
  content: string;
  /** The file goes on after `content`, which is as long as was asked for. */
  isCut?: true;
  /** The file is not valid UTF-8: writing the text back would change other bytes. */
  isNotUtf8?: true;
  /** It is no text, and `content` is empty. */
  isBinary?: true;
}

export interface TextToSave {
  filePath: string;
  content: string;
  access?: FileAccess;
  /** Creates the file if it doesn't exist. The path must be absolute, and its folder must exist. */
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
  /** The folder from which the file is resolved. */
  dirPath: string;
  /** The repository, for change views. */
  gitRoot?: string;
  /** Only the current version, no change view. */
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
  /** The fragment of the page to capture. */
  html: string;
  isDark: boolean;
  /** In CSS pixels; 960 when absent. */
  width?: number;
  mode: "clipboard" | "file";
  css?: string;
  /** Class names of the page's theme. */
  themeClass?: string;
}

export interface ScreenshotResult {
  success: boolean;
  /** Shown to the user. */
  message: string;
  filePath?: string;
}

/** What the agent's tools for writing and editing say in their results. */
export interface WrittenFile {
  /** Absolute, however the model named it. */
  path: string;
  existedBefore: boolean;
  /** What a new text has replaced as a whole, unless it was long or no text. */
  textBefore?: string;
}
