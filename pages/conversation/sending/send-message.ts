// Sends the composer's content. Depending on the session's state, this starts a run, adds the message to the queue, or
// adds it to a run that is only waiting for background tasks. If the core refuses, the content returns to the composer.
import { asksToGoOn } from "@velmora/shared/utils/go-on.ts";
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { composeMessage } from "../../rules/message-parts.ts";
import { uniqueNonEmptyStrings } from "../../rules/paths.ts";
import { createQueuedMessage, type QueuedMessage } from "../../rules/queued-message.ts";
import { batch } from "../../state/batch.ts";
import { removeMapKey } from "../../state/collections.ts";
import { sessionInitialMessageAtom } from "../../state/composer.ts";
import { sessionRunningAtomFamily } from "../../state/runs.ts";
import { until } from "../../state/until.ts";
import { newFilesAtomFamily, toSentAttachment } from "../composer/attachments/new-files.ts";
import { nameFiles, type SavedAttachments, saveAttachments } from "../composer/attachments/save-attachments.ts";
import { isHeldBack, rememberSent } from "../content-review/content-review.ts";
import { resumeSessionRun } from "../controls/pause-run.ts";
import { backgroundRunStatusAtomFamily } from "../delegation/background-run-status.ts";
import { listExtraFolders, sessionFoldersAtomFamily } from "../folders.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { type ReadySession, readySession } from "../session.ts";
import {
  addToDraft,
  type ComposerContent,
  readComposer,
  releaseAttachments,
  returnToComposer,
  takeFromComposer,
} from "./composer-content.ts";
import { dispatchQueuedMessage, submitMessage } from "./queue.ts";
import { startRun } from "./start-run.ts";

/** `suggestion` is sent instead of the draft. Resolves when the core has accepted the message, and never rejects. */
export async function sendComposerMessage(store: Store, sessionId: string, suggestion?: string): Promise<void> {
  const session = readySession(store.get, sessionId);
  const content = readComposer(store, sessionId, suggestion);
  if (!session || (!content.text && content.attachments.length === 0)) return;
  if (isWordToGoOn(store, session, content)) {
    batch(store, (_get, set) => takeFromComposer({ set }, sessionId, content));
    void resumeSessionRun(store, sessionId);
    return;
  }
  if (!isTimeToSend(store, session)) return;

  if (isHeldBack(store, sessionId, content.text)) {
    if (content.isSuggestion) {
      batch(store, (get, set) => {
        set(sessionInitialMessageAtom, (all) => removeMapKey(all, sessionId));
        addToDraft({ get, set }, sessionId, content.text);
      });
    }
    return;
  }

  // The message can't change after this. If the key is pressed again, the composer is empty.
  batch(store, (_get, set) => takeFromComposer({ set }, sessionId, content));
  await inOrder(sessionId, async () => {
    const saved = await saveAttachments(sessionId, session.workspace, content.attachments);
    if (!saved) {
      giveBack(store, sessionId, content);
      return;
    }
    // The history is read after every run. This waits until it is complete, because a message sent before that would be
    // refused.
    await until(store, sessionHistoryAtomFamily(sessionId), ({ isLoaded, isLoading }) => isLoaded && !isLoading);
    rememberSent(store, sessionId);
    const files = withNewFiles(store, sessionId, saved);
    const message = createQueuedMessage(content.text, crypto.randomUUID(), Date.now(), content.quote, files);
    handOver(store, session, message, content);
  });
}

function withNewFiles(
  store: Store,
  sessionId: string,
  { attachments, additionalDirectories }: SavedAttachments,
): SavedAttachments {
  const known = new Set(attachments.map(({ targetPath }) => targetPath));
  const added = store.get(newFilesAtomFamily(sessionId)).filter((path) => !known.has(path));
  return nameFiles([...added.map(toSentAttachment), ...attachments], additionalDirectories);
}

/** "继续", said to a paused task, does what the button does. */
function isWordToGoOn(store: Store, session: ReadySession, { text, quote, attachments }: ComposerContent): boolean {
  if (!asksToGoOn(text) || quote || attachments.length > 0) return false;
  const { running } = store.get(sessionRunningAtomFamily(session.sessionId));
  return !running && (session.isInterrupted || store.get(backgroundRunStatusAtomFamily(session.sessionId)).paused);
}

function isTimeToSend(store: Store, { sessionId, isInterrupted }: ReadySession): boolean {
  if (store.get(sessionRunningAtomFamily(sessionId)).running || !isInterrupted) return true;
  toast.info("请先继续或取消当前任务。");
  return false;
}

/** Sends a session's messages one after another, even if saving the files of one takes long. */
export const inOrder = oneAtATimeByKey();

function giveBack(store: Store, sessionId: string, content: ComposerContent): void {
  batch(store, (get, set) => returnToComposer({ get, set }, sessionId, content));
}

/**
 * The session may have changed while the files were being saved. So the way to send the message is only chosen now,
 * with the mode and model that the composer shows.
 */
export function handOver(store: Store, before: ReadySession, message: QueuedMessage, content: ComposerContent): void {
  const session = readySession(store.get, before.sessionId) ?? before;
  const { running, backgroundWaiting } = store.get(sessionRunningAtomFamily(session.sessionId));
  const [send, refusal] = running
    ? [waitBehindRun, "消息加入队列失败"]
    : backgroundWaiting
      ? [dispatchQueuedMessage, "追加消息失败"]
      : [startWithMessage, "消息未发送，请稍后重试"];
  send(store, session, message).then(
    () => releaseAttachments(content.attachments),
    (error) => {
      console.error(`[AgentView] ${refusal}:`, error);
      giveBack(store, session.sessionId, content);
      toast.error(refusal, { description: getIpcErrorMessage(error, "内容已放回输入框。") });
    },
  );
}

async function waitBehindRun(_store: Store, session: ReadySession, message: QueuedMessage): Promise<void> {
  await submitMessage(session, message, { dispatch: "after_current" });
}

async function startWithMessage(store: Store, session: ReadySession, message: QueuedMessage): Promise<void> {
  const folders = listExtraFolders(store.get(sessionFoldersAtomFamily(session.sessionId)));
  const additionalDirectories = uniqueNonEmptyStrings([...folders, ...(message.additionalDirectories ?? [])]);
  const outcome = await startRun(store, session, {
    ...composeMessage(message),
    ...(additionalDirectories.length > 0 && { additionalDirectories }),
  });
  if (!outcome.isTaken) throw new Error(outcome.reason);
}
