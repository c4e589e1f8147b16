import type { Atom } from "jotai";
import { steadyAtom } from "../../state/cells.ts";
import { runStateAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { sessionFamily } from "../../state/session-cells.ts";

/**
 * The parts of the run's state that the message list needs. Token counts are left out, because each change would render
 * the list again.
 */
export const shownRunAtomFamily = sessionFamily((sessionId) =>
  steadyAtom(
    (get) => {
      const run = get(runStateAtomFamily(sessionId));
      const { isCompacting, contextCompaction } = run ?? {};
      return {
        isRunning: run?.running === true,
        isStopped: get(stoppedByUserAtom).has(sessionId),
        startedAt: run?.startedAt,
        countsFrom: run?.countsFrom ?? run?.startedAt,
        waitsSince: run?.waitsSince,
        model: run?.model,
        retrying: run?.retrying,
        awaitedFolder: run?.awaitedFolder,
        isCompacting,
        contextCompaction,
        /** True during a compaction, which has its own progress display. */
        isQuiet: isCompacting === true || (run?.compactInFlight === true && contextCompaction !== undefined),
      };
    },
    (a, b) => (Object.keys(a) as (keyof typeof a)[]).every((key) => Object.is(a[key], b[key])),
  ),
);

export type ShownRun = ReturnType<typeof shownRunAtomFamily> extends Atom<infer Run> ? Run : never;
