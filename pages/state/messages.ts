// The messages of each session: the live messages of the current run, and the loaded history.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { atom } from "jotai";
import type { SessionOutlineItem } from "../rules/session-outline.ts";
import { sessionFamily, sessionMapAtom } from "./session-cells.ts";

/** The live messages of the current run. Views compare them by identity, so they are never copied. */
export const agentMessagesAtom = sessionMapAtom<SDKMessage[]>();

const NO_MESSAGES: SDKMessage[] = [];

export const sessionAgentMessagesAtomFamily = sessionFamily((id) =>
  atom((get) => get(agentMessagesAtom).get(id) ?? NO_MESSAGES),
);

/** The loaded history of the last 20 sessions (see `setBoundedMapEntry`). */
export const sessionMessageCacheAtom = sessionMapAtom<SDKMessage[]>();

/** The content of the hover previews in the session list. */
export const sessionMiniMapCacheAtom = sessionMapAtom<SessionOutlineItem[]>("session");
