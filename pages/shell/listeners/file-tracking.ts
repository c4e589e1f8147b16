// Detects which files a run changes: from the agent's file tools, from git commands, and from the folder watcher.
import type { Getter, Setter } from "jotai";
import {
  addFileChanges,
  FILE_WRITE_TOOL_NAMES,
  type FileChange,
  fileChangeKind,
  filterPathsInSessionScope,
  GIT_MUTATION_PATTERN,
} from "../../rules/file-changes.ts";
import { isRootedPath, isSameOrInside, parentDirectory, uniqueNonEmptyStrings } from "../../rules/paths.ts";
import type { SessionStreamEvent } from "../../rules/stream-events.ts";
import { bumpMapKey, setMapKey } from "../../state/collections.ts";
import { workspaceAttachedDirsAtom, workspaceAttachedFilesAtom } from "../../state/composer.ts";
import {
  recentlyChangedFilesAtom,
  sessionCurrentRunIdAtom,
  sessionFileChangesAtom,
  sessionLiveFileChangesAtom,
  sessionPreviewVersionAtom,
} from "../../state/files.ts";
import { forgetPlaced } from "../../state/placed-files.ts";
import { runningSessionIdsAtom, runStateAtomFamily } from "../../state/runs.ts";
import { sessionPathAtom, sessionsByIdAtom } from "../../state/sessions.ts";
import { type ListenerContext, workspaceOfSession } from "./listener-context.ts";

type ToolEvent = Extract<SessionStreamEvent, { type: "tool_start" | "tool_result" }>;

export function trackFileEvent(
  context: ListenerContext,
  sessionId: string,
  event: ToolEvent,
  get: Getter,
  set: Setter,
): void {
  if (event.type === "tool_start") noteToolCall(context, sessionId, event, get);
  else finishToolCall(context, sessionId, event, set);
}

/** A call is reported several times while the model is writing it. The last report is the complete one. */
function noteToolCall(
  { fileCalls, gitCalls }: ListenerContext,
  sessionId: string,
  { toolName, toolUseId, input }: Extract<ToolEvent, { type: "tool_start" }>,
  get: Getter,
): void {
  if (toolName === "Bash" && GIT_MUTATION_PATTERN.test(String(input.command ?? ""))) gitCalls.set(toolUseId, sessionId);
  if (!FILE_WRITE_TOOL_NAMES.includes(toolName)) return;

  const path = String(input.file_path ?? input.path ?? input.notebook_path ?? "");
  fileCalls.set(toolUseId, { path, sessionId, toolName, runId: runIdOf(get, sessionId) });
  if (!path) return;
  pageBridge
    // The call may still wait for the person's approval.
    .resolveAndReadFile(path, { sessionId, unasked: true })
    .then((file) => {
      const call = fileCalls.get(toolUseId);
      if (call) call.existedBefore = file !== null;
    })
    // If this fails, the file is treated as edited.
    .catch(() => {});
}

function finishToolCall(
  context: ListenerContext,
  sessionId: string,
  { toolUseId, isError, writtenFile }: Extract<ToolEvent, { type: "tool_result" }>,
  set: Setter,
): void {
  const { fileCalls, gitCalls, store } = context;
  const reload = (id: string) => set(sessionPreviewVersionAtom, (versions) => bumpMapKey(versions, id));
  const gitSession = gitCalls.get(toolUseId);
  // A git command may have changed files even if it failed.
  if (gitCalls.delete(toolUseId)) reload(gitSession!);

  const call = fileCalls.get(toolUseId);
  fileCalls.delete(toolUseId);
  if (!call || isError) return;
  reload(sessionId);
  Object.assign(call, writtenFile);
  if (!call.path) return;
  set(recentlyChangedFilesAtom, (recent) =>
    setMapKey(recent, sessionId, setMapKey(recent.get(sessionId) ?? new Map(), call.path, Date.now())),
  );
  const change: FileChange = {
    path: call.path,
    kind: fileChangeKind(call.toolName, call.existedBefore),
    runId: call.runId,
    updatedAt: Date.now(),
  };
  const add = (all: Map<string, FileChange[]>) =>
    setMapKey(all, sessionId, addFileChanges(all.get(sessionId) ?? [], [change]));
  set(sessionFileChangesAtom, add);
  resolvePreviewContext(context, sessionId, call.path)
    .then(({ inDiffScope, previewOnly }) => {
      if (inDiffScope && previewOnly) store.set(sessionLiveFileChangesAtom, add);
    })
    .catch((error) => console.warn("[文件跟踪] 无法判断文件位置:", error));
}

/** The current run's id is that of the run before until the new one has sent its first event. */
function runIdOf(get: Getter, sessionId: string): string {
  return String(
    get(runStateAtomFamily(sessionId))?.startedAt ?? get(sessionCurrentRunIdAtom).get(sessionId) ?? Date.now(),
  );
}

/** A changed file, and the folders of its session. */
export interface PreviewContext {
  filePath: string;
  dirPath: string;
  /** Whether the file isn't in a git repository, so that only its content can be shown. */
  previewOnly: boolean;
  inDiffScope: boolean;
  basePaths?: string[];
}

export async function resolvePreviewContext(
  context: ListenerContext,
  sessionId: string,
  filePath: string,
): Promise<PreviewContext> {
  const { store } = context;
  const workspace = workspaceOfSession(context, sessionId);
  const sessionPath = store.get(sessionPathAtom).get(sessionId) ?? "";
  const isRooted = isRootedPath(filePath);
  const dirPath = isRooted ? parentDirectory(filePath) : sessionPath || parentDirectory(filePath);
  const filesPath = await workspaceFilesPath(context, workspace?.slug);
  const { attachedDirectories: sessionDirs = [], attachedFiles: sessionFiles = [] } =
    store.get(sessionsByIdAtom).get(sessionId) ?? {};
  const workspaceDirs = store.get(workspaceAttachedDirsAtom).get(workspace?.id ?? "") ?? [];
  const basePaths = uniqueNonEmptyStrings([
    sessionPath,
    filesPath,
    dirPath,
    ...sessionDirs,
    ...sessionFiles,
    ...workspaceDirs,
    ...(store.get(workspaceAttachedFilesAtom).get(workspace?.id ?? "") ?? []),
  ]);
  const fullPath = isRooted || !sessionPath ? filePath : `${sessionPath}/${filePath}`;
  const scope = uniqueNonEmptyStrings([sessionPath, filesPath, ...sessionDirs, ...workspaceDirs]);
  return {
    filePath,
    dirPath,
    previewOnly: !(await isInGitRepo(dirPath)),
    inDiffScope: scope.some((root) => isSameOrInside(root, fullPath)),
    ...(basePaths.length > 0 && { basePaths }),
  };
}

async function isInGitRepo(dirPath: string): Promise<boolean> {
  if (!dirPath) return false;
  const status = await pageBridge.getGitRepoStatus(dirPath).catch(() => null);
  return status?.isRepo === true;
}

async function workspaceFilesPath(
  { workspaceFilesPaths }: ListenerContext,
  slug: string | undefined,
): Promise<string | undefined> {
  if (!slug) return undefined;
  const known = workspaceFilesPaths.get(slug);
  if (known) return known;
  const path = await pageBridge.getWorkspaceFilesPath(slug).catch(() => undefined);
  if (path) workspaceFilesPaths.set(slug, path);
  return path;
}

/** Assigns changes from the folder watcher to the running session, unless two running sessions could have made them. */
export async function handleWorkspaceFilesChanged(context: ListenerContext, reported: string[] = []): Promise<void> {
  const paths = reported.filter((path) => isRootedPath(path) && !forgetPlaced(path));
  const running = [...context.store.get(runningSessionIdsAtom)];
  if (paths.length === 0 || running.length === 0) return;
  const scoped = await Promise.all(
    running.map(async (sessionId) => ({ sessionId, own: await pathsOfSession(context, sessionId, paths) })),
  );
  const owners = new Map<string, number>();
  for (const { own } of scoped) for (const path of own) owners.set(path, (owners.get(path) ?? 0) + 1);
  await Promise.all(
    scoped.map(({ sessionId, own }) =>
      recordWatchedFiles(
        context,
        sessionId,
        own.filter((path) => owners.get(path) === 1 && !/(?:^|[/\\])\.git(?:[/\\]|$)/.test(path)),
      ),
    ),
  );
}

async function pathsOfSession(context: ListenerContext, sessionId: string, paths: string[]): Promise<string[]> {
  const { store, isWindows } = context;
  const record = store.get(sessionsByIdAtom).get(sessionId);
  const slug = workspaceOfSession(context, sessionId)?.slug;
  const [filesPath, attached] = await Promise.all([workspaceFilesPath(context, slug), workspaceAttachments(slug)]);
  return filterPathsInSessionScope(
    paths,
    {
      sessionExists: record !== undefined,
      sessionPath: store.get(sessionPathAtom).get(sessionId),
      sessionAttachedDirectories: record?.attachedDirectories,
      sessionAttachedFiles: record?.attachedFiles,
      workspaceAttachmentsComplete: attached.complete,
      workspaceFilesPath: filesPath,
      workspaceAttachedDirectories: attached.directories,
      workspaceAttachedFiles: attached.files,
    },
    isWindows,
  );
}

async function workspaceAttachments(slug: string | undefined) {
  if (!slug) return { directories: [], files: [], complete: true };
  try {
    const [directories, files] = await Promise.all([
      pageBridge.getWorkspaceDirectories(slug),
      pageBridge.getWorkspaceAttachedFiles(slug),
    ]);
    return { directories, files, complete: true };
  } catch {
    // `complete` is false, because files of other sessions could be assigned to this one if some folders are unknown.
    return { directories: [], files: [], complete: false };
  }
}

async function recordWatchedFiles({ store, isWindows }: ListenerContext, sessionId: string, paths: string[]) {
  if (paths.length === 0) return;
  const { files } = await pageBridge.checkPathsType(paths);
  const runId = runIdOf(store.get, sessionId);
  if (files.length === 0) return;
  const changes = files.map((path): FileChange => ({ path, kind: "edited", runId, updatedAt: Date.now() }));
  store.set(sessionLiveFileChangesAtom, (all) =>
    setMapKey(all, sessionId, addFileChanges(all.get(sessionId) ?? [], changes, isWindows)),
  );
}
