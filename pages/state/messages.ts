// The messages of each session: what its present run says, and what was loaded of its history.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { atom } from "jotai";
import type { SessionOutlineItem } from "../rules/session-outline.ts";
import { sessionFamily, sessionMapAtom } from "./session-cells.ts";

/** The live messages of the current run. Views compare them by identity: once stored, they are never copied. */
export const agentMessagesAtom = sessionMapAtom<SDKMessage[]>();

const NO_MESSAGES: SDKMessage[] = [];

export const sessionAgentMessagesAtomFamily = sessionFamily((id) =>
  atom((get) => get(agentMessagesAtom).get(id) ?? NO_MESSAGES),
);

/** The stored history as last loaded, of the 20 sessions looked at last (`setBoundedMapEntry`). */
export const sessionMessageCacheAtom = sessionMapAtom<SDKMessage[]>();

/** What the hover preview of a session shows. */
export const sessionMiniMapCacheAtom = sessionMapAtom<SessionOutlineItem[]>("session");
