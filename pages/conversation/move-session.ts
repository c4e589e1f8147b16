// Moves a session to another workspace, with the files in its own folder and the unsent text and attachments.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { collectSessionTree } from "@velmora/shared/utils/session-tree.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { saveBeforeLeaving } from "../files/unsaved-drafts.ts";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { setMember } from "../state/collections.ts";
import { agentSessionsAtom, sessionPathAtom } from "../state/sessions.ts";
import { selectWorkspaceAtom } from "../state/tab-navigation.ts";
import { moveContent } from "./sending/composer-content.ts";
import { movingSessionIdsAtom } from "./session.ts";

/** Rejects with the core's error, or if a file that is edited beside the session can't be saved. */
export const moveToWorkspaceAtom = atom(null, async (get, set, sessionId: string, targetWorkspaceId: string) => {
  // Afterwards, the session has no access to the files of the workspace that it leaves.
  const moved = collectSessionTree(get(agentSessionsAtom), sessionId).map(({ id }) => id);
  await saveBeforeLeaving((_path, besideId) => moved.includes(besideId));
  const source = get(sessionPathAtom).get(sessionId);
  await pageBridge.moveAgentSessionToWorkspace({ sessionId, targetWorkspaceId });
  const target = await pageBridge.getAgentSessionPath(targetWorkspaceId, sessionId).catch((error) => {
    console.warn("[迁移会话] 读取工作文件夹失败:", error);
    return null;
  });
  if (source && target) moveContent({ get, set }, sessionId, source, target);
});

/**
 * Moves a new session, and keeps its view open. Returns false if this fails, after an error was shown. Messages can't
 * be sent in the meantime.
 */
export async function moveNewSession(
  store: Store,
  sessionId: string,
  findWorkspace: () => Promise<AgentWorkspace>,
  failure: string,
): Promise<boolean> {
  const setMoving = (isMoving: boolean) =>
    store.set(movingSessionIdsAtom, (ids) => setMember(ids, sessionId, isMoving));
  if (store.get(movingSessionIdsAtom).has(sessionId)) return false;
  setMoving(true);
  try {
    const { id } = await findWorkspace();
    await store.set(moveToWorkspaceAtom, sessionId, id);
    store.set(selectWorkspaceAtom, id);
    return true;
  } catch (error) {
    console.error(`[WorkProjectPicker] ${failure}:`, error);
    toast.error(failure, { description: getIpcErrorMessage(error, "请稍后再试") });
    return false;
  } finally {
    setMoving(false);
  }
}
