// Stores the runs. Each has a folder with its input, the way it ended, and its journal.
import { dirname, join } from "node:path";
import type { WorkflowRunInput } from "@velmora/shared/types/workflow.ts";
import { z } from "zod";
import { RecordFolder } from "./record-folder.ts";

export interface StoredWorkflowRun {
  /** Its `args` already contain "workflowOutputDir". */
  input: WorkflowRunInput;
  id: string;
  startedAt: number;
  /** The conversation's working folder at the beginning of the run. Only files inside it count as results. */
  cwd: string;
  completedAt?: number;
  /** When the present pause began, unless the program was killed, and how long all earlier ones took. */
  pausedAt?: number;
  pausedMs?: number;
  cancelled?: boolean;
  /** The error that has ended the driver. Errors of the script are in the journal. */
  failure?: string;
  /** When the result was passed on to the conversation. */
  continuedAt?: number;
}

export const runInputSchema = z.object({
  sessionId: z.string(),
  name: z.string(),
  script: z.string(),
  args: z.record(z.string(), z.unknown()).default({}),
  specialists: z.record(z.string(), z.string()).optional(),
  draftId: z.string().optional(),
  sourceWorkflowId: z.string().optional(),
  sourceVersion: z.number().optional(),
});

const storedRunSchema = z.object({ input: runInputSchema, startedAt: z.number(), cwd: z.string() });

export const RUNS_FOLDER = "workflows-phase-a";

export const runStore = new RecordFolder<StoredWorkflowRun>({
  folder: RUNS_FOLDER,
  suffix: "/run.json",
  accepts: (value) => storedRunSchema.safeParse(value).success,
  ownerOf: (run) => run.input.sessionId,
  invalidId: "Invalid workflow id",
  missing: "找不到这次工作流运行",
});

export const runFolderOf = (runId: string) => dirname(runStore.pathOf(runId));

export const journalPathOf = (runId: string) => join(runFolderOf(runId), "journal.sqlite");

/** For background work, where nobody could handle an error. Returns whether the record was written. */
export function trySaveRun(run: StoredWorkflowRun): boolean {
  try {
    runStore.write(run);
    return true;
  } catch (error) {
    console.error(`[Workflow] 保存运行记录失败: ${run.id}`, error);
    return false;
  }
}

/**
 * Changes the record as it is stored now, since other parts may have changed it or deleted the run. Only logs a failure.
 */
export function tryChangeRun(id: string, changes: Partial<StoredWorkflowRun>): void {
  try {
    const stored = runStore.find(id);
    if (stored) runStore.write({ ...stored, ...changes });
  } catch (error) {
    console.error(`[Workflow] 保存运行记录失败: ${id}`, error);
  }
}
