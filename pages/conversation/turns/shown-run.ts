import type { Atom } from "jotai";
import { steadyAtom } from "../../state/cells.ts";
import { runStateAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { sessionFamily } from "../../state/session-cells.ts";

/**
 * What the list shows of the run. Token counts are left out, since the list would be redrawn with each of their
 * changes.
 */
export const shownRunAtomFamily = sessionFamily((sessionId) =>
  steadyAtom(
    (get) => {
      const { running, startedAt, model, retrying, isCompacting, compactInFlight, contextCompaction } =
        get(runStateAtomFamily(sessionId)) ?? {};
      return {
        isRunning: running === true,
        isStopped: get(stoppedByUserAtom).has(sessionId),
        startedAt,
        model,
        retrying,
        isCompacting,
        contextCompaction,
        /** True during a compaction, which has its own progress display. */
        isQuiet: isCompacting === true || (compactInFlight === true && contextCompaction !== undefined),
      };
    },
    (a, b) => (Object.keys(a) as (keyof typeof a)[]).every((key) => Object.is(a[key], b[key])),
  ),
);

export type ShownRun = ReturnType<typeof shownRunAtomFamily> extends Atom<infer Run> ? Run : never;
