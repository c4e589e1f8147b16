// A task typed into the quick-task window becomes a work of its own, which sends it as soon as its view is ready.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { QuickTask, QuickTaskFile } from "@velmora/shared/types/quick-task.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { parentDirectory } from "../../rules/paths.ts";
import { prependSession } from "../../rules/session-list.ts";
import { batch } from "../../state/batch.ts";
import { setMapKey } from "../../state/collections.ts";
import { pendingAutoSendAtom, pendingAutoSendAtomFamily, sessionAttachedFilesAtom } from "../../state/composer.ts";
import { defaultAgentChannelIdAtom, defaultAgentModelIdAtom } from "../../state/models.ts";
import { placeInWork } from "../../state/placed-files.ts";
import { agentSessionsAtom, currentWorkspaceAtom, currentWorkspaceIdAtom } from "../../state/sessions.ts";
import { openTabAtom } from "../tabs/navigation.ts";

const TITLE_LENGTH = 30;
/** A work without a usable model never sends. */
const SENDING_LIMIT_MS = 10_000;

let lastSent = Promise.resolve();

/** One after another: a work sends only while it is open, and the next one takes its place. */
export function openQuickTask(store: Store, task: QuickTask): Promise<void> {
  const opened = lastSent.then(() => open(store, task));
  lastSent = opened.then((sessionId) => (sessionId ? whenSent(store, sessionId) : undefined));
  return opened.then(() => {});
}

async function whenSent(store: Store, sessionId: string): Promise<void> {
  const message = pendingAutoSendAtomFamily(sessionId);
  const { promise, resolve } = Promise.withResolvers<void>();
  const look = () => store.get(message) ?? resolve();
  const unsubscribe = store.sub(message, look);
  const timer = setTimeout(resolve, SENDING_LIMIT_MS);
  look();
  await promise;
  unsubscribe();
  clearTimeout(timer);
}

/** Gives the new work's id. A refusal is shown, and gives nothing. */
async function open(store: Store, task: QuickTask): Promise<string | undefined> {
  try {
    const session = await pageBridge.createAgentSession(
      undefined,
      store.get(defaultAgentChannelIdAtom) ?? undefined,
      store.get(currentWorkspaceIdAtom) ?? undefined,
      store.get(defaultAgentModelIdAtom) ?? undefined,
    );
    const { block, directories } = await attachFiles(store, session, task.files ?? []);
    batch(store, (_get, set) => {
      set(agentSessionsAtom, (sessions) => prependSession(sessions, session));
      set(openTabAtom, {
        type: "agent",
        sessionId: session.id,
        title: task.text.slice(0, TITLE_LENGTH) || session.title,
      });
      set(pendingAutoSendAtom, {
        sessionId: session.id,
        message: block + task.text,
        ...(directories.length > 0 && { additionalDirectories: directories }),
      });
    });
    return session.id;
  } catch (error) {
    console.error("[快速任务] 创建会话失败:", error);
    offerAgain(store, task, error);
    return undefined;
  }
}

/** The quick-task window is gone by now: this notice is the only place where the text still stands. */
function offerAgain(store: Store, task: QuickTask, error: unknown): void {
  toast.error("快速任务没有交到", {
    description: `${getIpcErrorMessage(error, "请稍后再试")}\n\n${task.text}`,
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
    action: { label: "再试一次", onClick: () => void openQuickTask(store, task) },
  });
}

interface AttachedFiles {
  /** Names the files for the model. */
  block: string;
  /** The folders that hold them. */
  directories: string[];
}

/** Without a project there is no place for files. A failure here leaves the text to be sent alone. */
async function attachFiles(store: Store, session: AgentSessionMeta, files: QuickTaskFile[]): Promise<AttachedFiles> {
  const nothing = { block: "", directories: [] };
  const workspace = store.get(currentWorkspaceAtom);
  if (files.length === 0 || !workspace) return nothing;
  try {
    const references: { filename: string; targetPath: string }[] = [];
    const directories = new Set<string>();
    for (const { filename, sourcePath } of files) {
      if (!sourcePath) continue;
      const attached = await pageBridge.attachFile({ sessionId: session.id, filePath: sourcePath });
      store.set(sessionAttachedFilesAtom, (all) => setMapKey(all, session.id, attached));
      references.push({ filename, targetPath: sourcePath });
      directories.add(parentDirectory(sourcePath));
    }
    const uploads = files.flatMap(({ filename, sourcePath, base64 }) =>
      base64 && !sourcePath ? [{ filename, data: base64 }] : [],
    );
    if (uploads.length > 0) {
      const input = { workspaceSlug: workspace.slug, sessionId: session.id, files: uploads };
      references.push(...(await placeInWork(input)));
    }
    if (references.length === 0) return nothing;
    const lines = references.map(({ filename, targetPath }) => `- ${filename}: ${targetPath}`);
    return {
      block: `<attached_files>\n${lines.join("\n")}\n</attached_files>\n\n`,
      directories: [...directories].filter(Boolean),
    };
  } catch (error) {
    console.error("[快速任务] 保存 Agent 附件失败:", error);
    toast.warning("快速任务的附件没有带上", { description: getIpcErrorMessage(error, "文字已照常交代") });
    return nothing;
  }
}
