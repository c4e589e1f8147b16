import { atom } from "jotai";
import { agentStreamErrorsAtom, sessionRunningAtomFamily } from "../state/runs.ts";
import { sessionFamily } from "../state/session-cells.ts";
import { hasWorkflowCardsAtomFamily } from "../workflows/cells.ts";
import { sessionHistoryAtomFamily } from "./history.ts";
import { sessionAtomFamily } from "./session.ts";

/** Whether the session has no messages yet. False if the history couldn't be read. */
export const isNewSessionAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { messages, isLoaded, hasFailed } = get(sessionHistoryAtomFamily(sessionId));
    return (
      isLoaded &&
      !hasFailed &&
      !messages.some((message) => message.type === "user" || message.type === "assistant") &&
      !get(sessionRunningAtomFamily(sessionId)).running &&
      !get(sessionAtomFamily(sessionId)).isInterrupted &&
      !get(hasWorkflowCardsAtomFamily(sessionId)) &&
      !get(agentStreamErrorsAtom).has(sessionId)
    );
  }),
);
