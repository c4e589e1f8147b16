// What a person does with works in the list. Each asks the core first, and changes the list by what the core answers; a
// refusal rejects, and leaves standing what was done before it.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { atom } from "jotai";
import { moveContent } from "../../conversation/sending/composer-content.ts";
import { collectSessionTree, prependSession } from "../../rules/session-list.ts";
import { renameSessionTabs } from "../../rules/tabs.ts";
import { takeAttachedPathsAtom } from "../../state/composer.ts";
import {
  agentSessionsAtom,
  delegatedChildrenAtom,
  draftSessionIdsAtom,
  sessionPathAtom,
} from "../../state/sessions.ts";
import { tabsAtom } from "../../state/tabs.ts";
import { closeWorksAtom } from "../tabs/close-works.ts";

const takeRecordAtom = atom(null, (_get, set, record: AgentSessionMeta) => {
  set(agentSessionsAtom, (sessions) => prependSession(sessions, record));
});

/** The works that were delegated below this one. */
export const subWorksAtom = atom((get) => {
  const [children, drafts] = [get(delegatedChildrenAtom), get(draftSessionIdsAtom)];
  return (id: string) => (children.get(id) ?? []).filter((child) => !drafts.has(child.id));
});

export const renameWorkAtom = atom(null, async (_get, set, id: string, title: string) => {
  set(takeRecordAtom, await pageBridge.updateAgentSessionTitle(id, title));
  set(tabsAtom, (tabs) => renameSessionTabs(tabs, id, title));
});

/** Pins or unpins the work, and those of its sub-works that differ. */
export const pinWorkAtom = atom(null, async (get, set, id: string, withSubWorks = true) => {
  const followers = withSubWorks ? get(subWorksAtom)(id).filter((child) => !child.archived) : [];
  const record = await pageBridge.togglePinAgentSession(id);
  set(takeRecordAtom, record);
  for (const follower of followers) {
    if (Boolean(follower.pinned) === Boolean(record.pinned)) continue;
    set(takeRecordAtom, await pageBridge.togglePinAgentSession(follower.id));
  }
});

export const starWorkAtom = atom(null, async (_get, set, id: string) => {
  set(takeRecordAtom, await pageBridge.toggleStarAgentSession(id));
});

/** Puts the work away or brings it back, and its sub-works with it. */
export const archiveWorkAtom = atom(null, async (get, set, id: string) => {
  const followers = get(subWorksAtom)(id);
  const toggle = async (workId: string) => {
    const record = await pageBridge.toggleArchiveAgentSession(workId);
    set(takeRecordAtom, record);
    if (record.archived) set(closeWorksAtom, [workId]);
    return record;
  };
  const { archived } = await toggle(id);
  for (const follower of followers) {
    if (Boolean(follower.archived) !== Boolean(archived)) await toggle(follower.id);
  }
});

/** Deletes the sub-works first. If the core refuses one, the others still have their parent. */
export const removeWorkAtom = atom(null, async (get, set, id: string, withSubWorks: boolean) => {
  const followers = withSubWorks ? get(subWorksAtom)(id).map((child) => child.id) : [];
  for (const workId of [...followers, id]) {
    await pageBridge.deleteAgentSession(workId);
    set(closeWorksAtom, [workId], { deleted: true });
  }
});

/**
 * Moves a work and its sub-works to another project. The page then forgets what it held about them, except for what waits
 * in their composers.
 */
export const moveWorkAtom = atom(null, async (get, set, id: string, targetWorkspaceId: string) => {
  const source = get(sessionPathAtom).get(id);
  const record = await pageBridge.moveAgentSessionToWorkspace({ sessionId: id, targetWorkspaceId });
  const target = source && (await pageBridge.getAgentSessionPath(targetWorkspaceId, id).catch(() => null));
  if (target) moveContent({ get, set }, id, source, target);
  const moved = collectSessionTree(get(agentSessionsAtom), id);
  set(agentSessionsAtom, (sessions) =>
    prependSession(
      sessions.map((session) => (moved.has(session.id) ? { ...session, workspaceId: targetWorkspaceId } : session)),
      record,
    ),
  );
  set(takeAttachedPathsAtom, record);
  set(closeWorksAtom, moved);
});
