import { atom } from "jotai";
import { createContext } from "react";
import { sessionRunningAtomFamily } from "../state/runs.ts";
import { sessionFamily } from "../state/session-cells.ts";
import { isRunControlPendingAtomFamily } from "./controls/pause-run.ts";
import { sessionAtomFamily } from "./session.ts";

/**
 * A run is under way, waits to be continued, or is just being paused or continued: earlier messages stay as they are.
 */
export const isSessionBusyAtomFamily = sessionFamily((sessionId) =>
  atom(
    (get) =>
      get(sessionRunningAtomFamily(sessionId)).running ||
      get(isRunControlPendingAtomFamily(sessionId)) ||
      get(sessionAtomFamily(sessionId)).isInterrupted,
  ),
);

/**
 * The same for the messages of a conversation. It changes a moment later, so that redrawing many messages never blocks
 * the page.
 */
export const SessionBusyContext = createContext(false);
