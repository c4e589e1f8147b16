// The files that a run has created or changed: what kind each one is, whether it is a result, and how often the agent has
// written it. All of it follows from the messages: the core alone decides whose change a file is.
import type {
  ChangedFile,
  ContentBlock,
  SDKMessage,
  SDKSystemMessage,
  SDKUserMessage,
  ToolUseBlock,
} from "@velmora/shared/types/agent-message.ts";
import type { WrittenFile } from "@velmora/shared/types/files.ts";
import { WRITING_TOOLS } from "@velmora/shared/utils/command-safety.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import type { FileChange } from "./file-changes.ts";
import { getPathExtension, isSameOrInside, resolveAgainstBasePath } from "./paths.ts";

export type FileKind = "document" | "spreadsheet" | "presentation" | "image" | "video" | "other";

export const artifactKindLabels: Record<FileKind, string> = {
  document: "文档",
  spreadsheet: "表格",
  presentation: "演示",
  image: "图像作品",
  video: "视频作品",
  other: "资料文件",
};

const KINDS: Record<Exclude<FileKind, "other">, string[]> = {
  document: ["md", "txt", "doc", "docx", "pdf", "rtf", "odt"],
  spreadsheet: ["xls", "xlsx", "csv", "ods", "tsv"],
  presentation: ["ppt", "pptx", "odp"],
  image: ["png", "jpg", "jpeg", "webp", "gif", "svg", "bmp"],
  video: ["mp4", "webm", "mov", "m4v"],
};

export function classifyFileKind(path: string): FileKind {
  const extension = getPathExtension(path);
  const kinds = Object.keys(KINDS) as (keyof typeof KINDS)[];
  return kinds.find((kind) => KINDS[kind].includes(extension)) ?? "other";
}

interface Artifact {
  path: string;
  kind: FileKind;
}

const WEB_PAGES = ["html", "htm"];

/** Files that only helped to make the result, such as scripts, data and notes. */
export function isProcessArtifact({ kind, path }: Artifact): boolean {
  return kind === "other" && !WEB_PAGES.includes(getPathExtension(path));
}

const SOURCES =
  /\.(?:[cm]?[jt]sx?|py|go|rs|java|kt|swift|c|h|cc|cpp|hpp|cs|rb|php|vue|svelte|css|scss|less|sql|sh|ps1|lua|dart|scala)$/i;

const isSourceFile = (path: string): boolean => SOURCES.test(path);

/** Files that only occur in programming projects. */
const PROJECT_FILES =
  /(?:^|[/\\])(?:package\.json|tsconfig[^/\\]*\.json|pyproject\.toml|requirements\.txt|setup\.py|go\.mod|Cargo\.toml|pom\.xml|build\.gradle(?:\.kts)?|CMakeLists\.txt|Makefile|Gemfile|composer\.json|[^/\\]+\.(?:csproj|sln)|CHANGELOG(?:\.md)?)$/i;

/** Whether the messages that tell of these files were about programming. */
const isProgramming = (files: readonly ChangedFile[]): boolean =>
  files.some(({ path, isNew }) => PROJECT_FILES.test(path) || (!isNew && isSourceFile(path)));

/** The folder for the agent's plans and notes, and what it notes about a workspace for later sessions. */
const AGENT_NOTES = /[/\\](?:\.context[/\\]|workspace-files[/\\]PROJECT\.md$)/;

/** A file that the agent has changed, as far as the messages tell. */
export interface AgentFile extends FileActivity {
  /** Where a reply names it for the first time. Undefined if none does. */
  namedAt?: number;
  /** Whether the work was about programming. If so, source files count as results, otherwise not. */
  isOfProgram: boolean;
}

/**
 * What a changed file is to the person: a result, or one that only helped. Undefined if the agent has written it for
 * itself. If a session works in its workspace, files in the session's own folder are drafts, unless a reply names them.
 */
export function roleOf(
  path: string,
  { namedAt, isOfProgram }: AgentFile,
  ownFolder: string,
  workingFolder: string | undefined,
): "result" | "aid" | undefined {
  if (AGENT_NOTES.test(path)) return undefined;
  if (namedAt !== undefined) return "result";
  if (ownFolder !== workingFolder && isSameOrInside(ownFolder, path)) return undefined;
  const hasHelped = isProcessArtifact({ path, kind: classifyFileKind(path) });
  return hasHelped && !(isOfProgram && isSourceFile(path)) ? "aid" : "result";
}

/** The files that the agent has changed, by path. */
export function listAgentFiles(messages: SDKMessage[], base?: string): Map<string, AgentFile> {
  const recorded = listRecordedFiles(messages);
  const own = new Set(recorded.flatMap(({ path, isShared }) => (isShared ? [] : resolveAgainstBasePath(path, base))));
  const isOfProgram = isProgramming(recorded);
  const activity = buildFileActivity(messages, base);
  const places = findNamedFiles(findReplies(messages).join("\n"), [...activity.keys()]);
  return new Map(
    [...activity]
      .map(([path, counts]) => [path, { ...counts, namedAt: places.get(path), isOfProgram }] as const)
      // If the file may be somebody else's work, it only counts if a reply names it.
      .filter(([path, { namedAt, versions }]) => namedAt !== undefined || versions !== undefined || own.has(path)),
  );
}

/** Returns the last text of each answer. */
function findReplies(messages: SDKMessage[]): string[] {
  const replies = [""];
  for (const message of messages) {
    if (isFromPerson(message)) replies.push("");
    else if (message.type === "assistant" && !message.parent_tool_use_id) {
      replies[replies.length - 1] = contentTexts(message.message.content).join("\n").trim() || replies.at(-1)!;
    }
  }
  return replies;
}

/** Finds the folders written directly before a file's name, as in "docs/plans/" before "a.md". */
const WRITTEN_FOLDERS = /(?:[^\s/`"'“”‘’「」《》()（）[\]<>*|，。；：、！？]*\/)+$/;
const LONGEST_PATH = 300;
const NAME_SIGN = /[\p{Script=Latin}\p{N}_.@-]/u;

/**
 * Where a reply names each of these files for the first time: by its name, or by a path that ends with it. Files that it
 * doesn't name are left out. "data.docx" doesn't name "a.docx", and "lib/b/index.js" doesn't name "lib/a/index.js".
 */
export function findNamedFiles(reply: string, paths: readonly string[]): Map<string, number> {
  const text = reply.replace(/(?:%[0-9a-f]{2})+/gi, decodePercent).replaceAll("\\", "/");
  const slashed = paths.map((path) => ({ path, parts: path.replaceAll("\\", "/").split("/") }));
  const names = [...new Set(slashed.map(({ parts }) => parts.at(-1)!))].filter(Boolean);
  const places = new Map<string, number>();
  for (const { path, parts } of slashed) {
    const name = parts.at(-1)!;
    for (let at = name ? text.indexOf(name) : -1; at >= 0; at = text.indexOf(name, at + 1)) {
      if (!isWholeName(text, at, name, names) || !isInFolders(text.slice(Math.max(0, at - LONGEST_PATH), at), parts))
        continue;
      places.set(path, at);
      break;
    }
  }
  return places;
}

function isWholeName(text: string, at: number, name: string, names: readonly string[]): boolean {
  const end = at + name.length;
  const goesOn = NAME_SIGN.test(name[0]!) && NAME_SIGN.test(text[at - 1] ?? "");
  // A single full stop after the name may end the sentence.
  if (goesOn || /^(?:[\p{Script=Latin}\p{N}_-]|\.[\p{L}\p{N}])/u.test(text.slice(end, end + 2))) return false;
  // There are no blanks between Chinese words: "季度预算.xlsx" is one name if such a file exists, otherwise a word before
  // "预算.xlsx".
  return !names.some((longer) => longer !== name && longer.endsWith(name) && text.slice(0, end).endsWith(longer));
}

function isInFolders(before: string, parts: readonly string[]): boolean {
  const written = WRITTEN_FOLDERS.exec(before)?.[0].split("/").slice(0, -1) ?? [];
  const own = parts.slice(0, -1);
  // The first folder may follow a word of the sentence without a blank.
  return written.reverse().every((folder, index) => {
    const folderOfFile = own.at(-1 - index);
    const isFirst = index === written.length - 1;
    if (isFirst && /^(?:|\.{1,2}|~|[A-Za-z]:)$/.test(folder)) return true;
    return folderOfFile === folder || (isFirst && Boolean(folderOfFile) && folder.endsWith(folderOfFile!));
  });
}

export function getArtifactKindLabel(artifact: Artifact): string {
  const extension = getPathExtension(artifact.path);
  if (extension === "pdf") return "PDF";
  if (WEB_PAGES.includes(extension)) return "网页";
  if (artifact.kind === "image") return "图片";
  if (artifact.kind === "video") return "视频";
  return isProcessArtifact(artifact) ? "过程文件" : artifactKindLabels[artifact.kind];
}

export function isTextLikeArtifact(path: string): boolean {
  return ["md", "markdown", "txt", "csv", "tsv"].includes(getPathExtension(path));
}

/** Created for the first time that is shown, because this takes 30 ms, which would delay the start. */
let timeFormat: Intl.DateTimeFormat | undefined;

export function formatArtifactTime(time: number | undefined): string {
  if (!time) return "时间未记录";
  timeFormat ??= new Intl.DateTimeFormat("zh-CN", {
    month: "numeric",
    day: "numeric",
    hour: "2-digit",
    minute: "2-digit",
  });
  return timeFormat.format(time);
}

export interface FileActivity {
  /**
   * The number of successful writes, and of edits in them. Undefined if no tool call names the file, only a record of
   * changes.
   */
  versions?: number;
  changes?: number;
  updatedAt: number;
  /** Whether there was such a file before the first of these writes. Undefined if that isn't known. */
  existedBefore?: boolean;
  /** The file's own time after the last write. Undefined if it isn't known. */
  writtenAt?: number;
  /** True if a command or a person has changed the file between two of these writes. */
  hasOtherChanges?: true;
}

type CountedWrites = FileActivity & Required<Pick<FileActivity, "versions" | "changes">>;

/** Returns the statistics by path. Each tool call counts once, and only if it was successful. */
export function collectEditedFileStats(messages: SDKMessage[], base?: string): Map<string, CountedWrites> {
  const succeeded = new Map(
    blocksOf(messages, "user").flatMap(({ block, message }) =>
      block.type === "tool_result" && !block.is_error ? [[block.tool_use_id, message as SDKUserMessage]] : [],
    ),
  );
  const stats = new Map<string, CountedWrites>();
  const countIn = (path: string) => {
    const key = resolveAgainstBasePath(path, base);
    const known = stats.get(key) ?? { versions: 0, changes: 0, updatedAt: 0 };
    stats.set(key, known);
    known.versions++;
    return known;
  };
  for (const message of messages) {
    // What messages have written that were removed since is still in the files.
    for (const path of (message.type === "system" && message.writes) || []) countIn(path).writtenAt = undefined;
    for (const { block } of blocksOf([message], "assistant")) {
      const result = block.type === "tool_use" && WRITING_TOOLS.includes(block.name) && succeeded.get(block.id);
      if (!result) continue;
      succeeded.delete(block.id);
      const file = readWrittenFile(result);
      // A relative path refers to the folder of that time. The session may have moved to another workspace since.
      const written = file?.path ?? namedPath(block);
      if (written === undefined) continue;
      const known = countIn(written);
      const { existedBefore, timeBefore, timeAfter } = file ?? {};
      if (known.versions === 1) known.existedBefore = existedBefore;
      known.changes++;
      known.updatedAt = Math.max(known.updatedAt, timeAfter ?? message._createdAt ?? 0);
      if (known.writtenAt !== undefined && timeBefore !== known.writtenAt) known.hasOtherChanges = true;
      known.writtenAt = timeAfter;
    }
  }
  return new Map([...stats].filter(([, { changes }]) => changes > 0));
}

/** The file that a call of a file tool names. */
export function namedPath({ input }: ToolUseBlock): string | undefined {
  const path = input.file_path ?? input.filePath ?? input.path ?? input.notebook_path;
  return typeof path === "string" ? path : undefined;
}

const readWrittenFile = ({ tool_use_result }: SDKUserMessage): WrittenFile | undefined =>
  (tool_use_result as { writtenFile?: WrittenFile } | undefined)?.writtenFile;

function blocksOf(messages: SDKMessage[], type: "user" | "assistant"): { block: ContentBlock; message: SDKMessage }[] {
  return messages.flatMap((message) => {
    if (message.type !== type || !("message" in message) || !Array.isArray(message.message.content)) return [];
    return message.message.content.map((block) => ({ block, message }));
  });
}

/** The core's record of the files that have changed during a run, whatever has changed them. */
export const isFileRecord = (message: SDKMessage): message is SDKSystemMessage =>
  message.type === "system" && message.subtype === "files_changed";

const listRecordedFiles = (messages: SDKMessage[]): ChangedFile[] =>
  messages.filter(isFileRecord).flatMap(({ files = [] }) => files);

/** Whether the message tells of changed files: a file tool names the one that it has written, the core all that it knows. */
export const tellsOfFiles = (message: SDKMessage): boolean =>
  isFileRecord(message) || (message.type === "user" && readWrittenFile(message) !== undefined);

/**
 * The changed files for the marks in the file tree, without those that may be somebody else's work. What is told after
 * the start of the current run belongs to it.
 */
export const listChanges = (messages: SDKMessage[], currentRunId = ""): FileChange[] =>
  messages.flatMap((message) => {
    const written = message.type === "user" && readWrittenFile(message);
    const changed = written
      ? [{ path: written.path, isNew: !written.existedBefore }]
      : listRecordedFiles([message]).filter(({ isShared }) => !isShared);
    const runId = currentRunId && (message._createdAt ?? 0) >= Number(currentRunId) ? currentRunId : "";
    return changed.map(({ path, isNew }) => ({ path, kind: isNew ? "created" : "edited", runId }));
  });

export function buildFileActivity(messages: SDKMessage[], base?: string): Map<string, FileActivity> {
  const activity: Map<string, FileActivity> = collectEditedFileStats(messages, base);
  for (const { path, updatedAt } of listRecordedFiles(messages)) {
    const key = resolveAgainstBasePath(path, base);
    const known = activity.get(key);
    activity.set(key, { ...known, updatedAt: Math.max(known?.updatedAt ?? 0, updatedAt) });
  }
  return activity;
}
