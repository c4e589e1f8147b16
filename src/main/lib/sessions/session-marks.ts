// The marks that a person sets on a session, and takes off again.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";

type Mark = (session: AgentSessionMeta) => Partial<AgentSessionMeta>;

/** A pinned session is never in the archive. */
export const togglePin: Mark = ({ pinned, archived }) => ({
  pinned: !pinned,
  pinnedAt: pinned ? undefined : Date.now(),
  archived: pinned ? archived : false,
});

export const toggleArchive: Mark = ({ pinned, archived }) => ({
  archived: !archived,
  pinned: archived ? pinned : false,
});

export const toggleStar: Mark = ({ starred }) => ({ starred: !starred });

/** Nothing when no mark was set. */
export const confirmDone: Mark = ({ unseenEnd, manualWorking, completedButUnconfirmed }) => ({
  ...(unseenEnd && { unseenEnd: undefined }),
  ...(manualWorking && { manualWorking: false }),
  ...(completedButUnconfirmed && { completedButUnconfirmed: false }),
});
