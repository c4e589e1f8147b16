import { atom } from "jotai";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { prependSession } from "../../rules/session-list.ts";
import { setMember } from "../../state/collections.ts";
import { defaultAgentChannelIdAtom, defaultAgentModelIdAtom } from "../../state/models.ts";
import { agentSessionsAtom, currentWorkspaceIdAtom, draftSessionIdsAtom } from "../../state/sessions.ts";
import { openTabAtom, selectWorkspaceAtom } from "./navigation.ts";

export interface NewWork {
  channelId?: string;
  modelId?: string;
  /** The current project when absent; an empty text means none. */
  workspaceId?: string;
  specialistId?: string;
  /** Kept out of every list until it is used. */
  draft?: boolean;
}

/** Makes a work, opens it and gives its id. A refusal is shown, and gives nothing. */
export const createWorkAtom = atom(null, async (get, set, options: NewWork = {}): Promise<string | undefined> => {
  try {
    const workspaceId = options.workspaceId ?? get(currentWorkspaceIdAtom);
    let session = await pageBridge.createAgentSession(
      undefined,
      options.channelId ?? get(defaultAgentChannelIdAtom) ?? undefined,
      workspaceId || undefined,
      options.modelId ?? get(defaultAgentModelIdAtom) ?? undefined,
    );
    if (options.specialistId) session = await assignOrRemove(session.id, options.specialistId);
    if (options.workspaceId) set(selectWorkspaceAtom, options.workspaceId);
    set(agentSessionsAtom, (sessions) => prependSession(sessions, session));
    if (options.draft) set(draftSessionIdsAtom, (drafts) => setMember(drafts, session.id, true));
    set(openTabAtom, { type: "agent", sessionId: session.id, title: session.title });
    return session.id;
  } catch (error) {
    console.error("[创建会话] 创建 Agent 会话失败:", error);
    toast.error("新工作没能建好", { description: getIpcErrorMessage(error, "请稍后再试") });
    return undefined;
  }
});

/** A work whose specialist is refused would stay behind, empty. */
async function assignOrRemove(sessionId: string, specialistId: string) {
  try {
    return await pageBridge.agentMarket.assignSessionSpecialist(sessionId, specialistId);
  } catch (refusal) {
    await pageBridge.deleteAgentSession(sessionId).catch((error) => console.error("[创建会话] 移除空工作失败:", error));
    throw refusal;
  }
}
