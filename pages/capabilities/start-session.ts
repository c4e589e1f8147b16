// The two ways to start a session from these pages.
import { BUILTIN_VELMORA_AGENT_ID } from "@velmora/shared/types/specialist.ts";
import { atom } from "jotai";
import { toast } from "sonner";
import { createSessionAtom } from "../conversation/create-session.ts";
import { pendingAutoSendAtom } from "../state/composer.ts";

export type StartConversation = (agentId: string, text?: string) => Promise<void>;

/** Opens a draft session with this specialist. The text is put into its composer. */
export const startConversationAtom = atom(null, async (_get, set, agentId: string, text?: string) => {
  const specialistId = agentId === BUILTIN_VELMORA_AGENT_ID ? undefined : agentId;
  await set(createSessionAtom, { draft: true, specialistId, text });
});

/** Creates a session and sends this message in it immediately. */
export const startPreparedSessionAtom = atom(null, async (_get, set, message: string, notice: string) => {
  const sessionId = await set(createSessionAtom);
  if (!sessionId) return void toast.error("创建Velmora工作失败");
  set(pendingAutoSendAtom, { sessionId, message });
  toast.success(notice);
});
