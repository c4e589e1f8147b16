// What the page knows of each session's workflows.
import type { WorkflowDraft, WorkflowRunView, WorkflowValues } from "@velmora/shared/types/workflow.ts";
import { atom } from "jotai";
import { isPlainRecord } from "../state/cells.ts";
import { removeMapKey, setMapKey } from "../state/collections.ts";
import { keptMapAtom } from "../state/kept-map.ts";
import { sessionFamily, sessionMapAtom } from "../state/session-cells.ts";

/** By the id of the draft. */
type EnteredValues = Record<string, WorkflowValues>;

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

/** What the person has entered into the cards of drafts. */
export const enteredValuesAtom = sessionMapAtom(
  "session",
  keptMapAtom(
    "workflow-values",
    (value): value is EnteredValues => isPlainRecord(value) && Object.values(value).every(isPlainRecord),
  ),
);

/** Keeps only what was entered for these drafts, since others have run or were dismissed. */
export const keepValuesOfAtom = atom(null, (get, set, sessionId: string, drafts: readonly WorkflowDraft[]) => {
  const entered = Object.entries(get(enteredValuesAtom).get(sessionId) ?? {});
  const kept = entered.filter(([id]) => drafts.some((draft) => draft.id === id));
  if (kept.length === entered.length) return;
  set(enteredValuesAtom, (all) =>
    kept.length > 0 ? setMapKey(all, sessionId, Object.fromEntries(kept)) : removeMapKey(all, sessionId),
  );
});
