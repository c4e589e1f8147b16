// The drafts and runs of workflows in each session.
import type { WorkflowDraft, WorkflowRunView, WorkflowValues } from "@velmora/shared/types/workflow.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { atom } from "jotai";
import { removeMapKey, setMapKey } from "../state/collections.ts";
import { keptMapAtom } from "../state/kept-map.ts";
import { sessionFamily, sessionMapAtom } from "../state/session-cells.ts";

/** By the id of the draft. */
type EnteredValues = Record<string, WorkflowValues>;

export interface SessionWorkflows {
  /** The drafts that haven't been run yet, latest first. */
  drafts: readonly WorkflowDraft[];
  /** Latest first. */
  runs: readonly WorkflowRunView[];
  /** The error of the last load, or an empty text. */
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

/** The values that the person has entered in the cards of drafts. */
export const enteredValuesAtom = sessionMapAtom(
  "session",
  keptMapAtom(
    "workflow-values",
    (value): value is EnteredValues => isRecord(value) && Object.values(value).every(isRecord),
  ),
);

/** Removes the values of all other drafts, because those have been run or dismissed. */
export const keepValuesOfAtom = atom(null, (get, set, sessionId: string, drafts: readonly WorkflowDraft[]) => {
  const entered = Object.entries(get(enteredValuesAtom).get(sessionId) ?? {});
  const kept = entered.filter(([id]) => drafts.some((draft) => draft.id === id));
  if (kept.length === entered.length) return;
  set(enteredValuesAtom, (all) =>
    kept.length > 0 ? setMapKey(all, sessionId, Object.fromEntries(kept)) : removeMapKey(all, sessionId),
  );
});
