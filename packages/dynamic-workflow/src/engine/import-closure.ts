// The results of an earlier run can be used until something may have changed the workspace. From then on, they stay
// closed, even if this run is resumed.
import type { ImportCloseCause } from "./events.ts";
import type { JournalStore } from "./journal.ts";
import type { EngineState } from "./state.ts";
import { type InstanceRef, refToString } from "./types.ts";

export interface ImportClosure {
  closed: boolean;
  /** The asks that earlier starts of this run gave to a subagent, and those of them from before the closing. */
  live: Set<string>;
  queuedBeforeClose: Set<string>;
}

export function closeImportCache(
  state: EngineState,
  instance: InstanceRef,
  cause: ImportCloseCause,
  actorName?: string,
): void {
  if (state.importClosed) return;
  state.importClosed = true;
  if (state.importedCache)
    state.record({ type: "import-cache-closed", instance, cause, actorName: actorName || undefined });
}

export function recoverImportClosure(journal: JournalStore, runId: string): ImportClosure {
  const closure: ImportClosure = { closed: false, live: new Set(), queuedBeforeClose: new Set() };
  const types = ["node-queued", "import-cache-closed"] as const;
  for (const { event } of journal.listEvents(runId, { types, reportItems: { limit: 0 } })) {
    if (event.type !== "node-queued") closure.closed = true;
    else if (event.kind === "ask") {
      closure.live.add(refToString(event.instance));
      if (!closure.closed) closure.queuedBeforeClose.add(refToString(event.instance));
    }
  }
  return closure;
}
