// The two ways in which these pages lead into a new session.
import { BUILTIN_VELMORA_AGENT_ID } from "@velmora/shared/types/specialist.ts";
import { atom } from "jotai";
import { toast } from "sonner";
import { createSessionAtom } from "../conversation/create-session.ts";
import { pendingAutoSendAtom } from "../state/composer.ts";

export type StartConversation = (agentId: string, text?: string) => Promise<void>;

/** A draft session of that specialist. The text waits in its composer. */
export const startConversationAtom = atom(null, async (_get, set, agentId: string, text?: string) => {
  const specialistId = agentId === BUILTIN_VELMORA_AGENT_ID ? undefined : agentId;
  await set(createSessionAtom, { draft: true, specialistId, text });
});

/** A session that begins by itself with this message. */
export const startPreparedSessionAtom = atom(null, async (_get, set, message: string, notice: string) => {
  const sessionId = await set(createSessionAtom);
  if (!sessionId) return void toast.error("创建Velmora工作失败");
  set(pendingAutoSendAtom, { sessionId, message });
  toast.success(notice);
});
