// What the page knows of each work's workflows.
import type { WorkflowDraft, WorkflowRunView, WorkflowValues } from "@velmora/shared/types/workflow.ts";
import { atom } from "jotai";
import { sessionFamily, sessionMapAtom } from "../state/session-cells.ts";

export interface SessionWorkflows {
  /** Those that have not run, the latest first. */
  drafts: readonly WorkflowDraft[];
  /** The newest first. */
  runs: readonly WorkflowRunView[];
  /** Why the last load has failed; empty when it hasn't. */
  error: string;
}

const NONE: SessionWorkflows = { drafts: [], runs: [], error: "" };

export const sessionWorkflowsAtom = sessionMapAtom<SessionWorkflows>();

export const sessionWorkflowsAtomFamily = sessionFamily((sessionId) =>
  atom((get) => get(sessionWorkflowsAtom).get(sessionId) ?? NONE),
);

export const hasWorkflowCardsAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { drafts, runs } = get(sessionWorkflowsAtomFamily(sessionId));
    return drafts.length + runs.length > 0;
  }),
);

/**
 * What the person has entered, by draft. Not in the card's own state, since the card of an adjusted draft moves to a
 * later turn.
 */
export const enteredValuesAtomFamily = sessionFamily(() => atom(new Map<string, WorkflowValues>()));
