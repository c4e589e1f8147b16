import { atom } from "jotai";
import { createContext } from "react";
import { sessionRunningAtomFamily } from "../state/runs.ts";
import { sessionFamily } from "../state/session-cells.ts";
import { isRunControlPendingAtomFamily } from "./controls/pause-run.ts";
import { sessionAtomFamily } from "./session.ts";

/** Whether a run is in progress, interrupted, or being paused or resumed. Earlier messages can't be changed then. */
export const isSessionBusyAtomFamily = sessionFamily((sessionId) =>
  atom(
    (get) =>
      get(sessionRunningAtomFamily(sessionId)).running ||
      get(isRunControlPendingAtomFamily(sessionId)) ||
      get(sessionAtomFamily(sessionId)).isInterrupted,
  ),
);

/**
 * The same value for the messages of a conversation. It changes with a delay, so that rendering many messages doesn't
 * block the page.
 */
export const SessionBusyContext = createContext(false);
