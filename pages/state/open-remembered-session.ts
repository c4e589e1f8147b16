// Opens a session whose id was stored elsewhere, for example with the run of a task or a workflow. The session may have
// been deleted.
import { atom } from "jotai";
import { toast } from "sonner";
import { sessionsByIdAtom } from "./sessions.ts";
import { openTabAtom } from "./tab-navigation.ts";

export const openRememberedSessionAtom = atom(null, (get, set, sessionId: string, title?: string) => {
  const session = get(sessionsByIdAtom).get(sessionId);
  if (session) set(openTabAtom, { type: "agent", sessionId, title: title ?? session.title });
  else toast.error("该工作已不存在");
});
