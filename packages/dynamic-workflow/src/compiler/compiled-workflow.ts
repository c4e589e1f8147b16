// What a compile gives. The core imports this file, so it must never load the TypeScript library.
import type { WorkflowPreview } from "@velmora/shared/types/workflow.ts";
import type { AskSpec } from "../schema/types.ts";

/** A place in the script as its author wrote it. Both count from 1; columns in UTF-16 units. */
export interface ScriptLoc {
  line: number;
  column: number;
}

export interface CompileDiagnostic extends ScriptLoc {
  /** A code of the type checker, or 9001 to 9014 for the rules of workflows. */
  code: number;
  message: string;
}

/** A model that the script can use, and where it is named. */
export interface ModelReference extends ScriptLoc {
  name: string;
}

export interface CompiledWorkflow {
  preview: WorkflowPreview;
  models: ModelReference[];
  /** The body of an async function of `__host`, for the sandbox. */
  lowered: string;
  /** By site id, one for each ask. */
  askSpecs: Map<string, AskSpec>;
  /** Site id to phase name, for the sites that only ever run in that phase. */
  sitePhases: Map<string, string>;
  phases: string[];
}

/** The one answer of a compile worker. */
export type CompileReply = { ok: true; compiled: CompiledWorkflow } | { ok: false; message: string };

/** For a script whose analysis would not end. */
export const COMPILE_TIMEOUT_MESSAGE = "工作流预检超时，请简化脚本后重试。";
