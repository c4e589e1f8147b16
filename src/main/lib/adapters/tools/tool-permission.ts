// The one gate before every tool call of a run: it asks for approval, runs the tool with the approved input, and says
// how the agent loop may schedule and expose the tool.

import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { LoopTool } from "../../agent-loop/agent-loop.ts";
import type { CanUseTool } from "../../run/agent-adapter.ts";
import { displayToolName, normalizePermissionInput, restorePiInput } from "../messages/tool-display.ts";
import { assertValidResult } from "./result-check.ts";

const PARALLEL_TOOLS = new Set(["read", "grep", "find", "ls"]);
/** Tools that scripts can't call, because they change the course of the run. */
const MODEL_ONLY_TOOLS = new Set(["AskUserQuestion", "CompactContext", "EnterPlanMode", "ExitPlanMode"]);

export function wrapToolWithPermission(tool: LoopTool, { canUseTool }: { canUseTool?: CanUseTool }): LoopTool {
  const scheduled: LoopTool = {
    ...tool,
    executionMode: PARALLEL_TOOLS.has(tool.name) ? "parallel" : "sequential",
    ...(MODEL_ONLY_TOOLS.has(tool.name) && { exposure: "model-only" }),
  };
  if (!canUseTool) return scheduled;
  return {
    ...scheduled,
    execute: async (toolCallId, params, signal, onUpdate, context) => {
      const input = params as Record<string, unknown>;
      const decision = await canUseTool(displayToolName(tool.name, input), normalizePermissionInput(tool.name, input), {
        signal: signal ?? new AbortController().signal,
        toolUseID: toolCallId,
        displayName: tool.label,
        description: tool.description,
      });
      if (decision.behavior === "deny") throw new Error(decision.message);
      const approved = restorePiInput(tool.name, input, decision.updatedInput);
      return tool.execute(toolCallId, approved, signal, onUpdate, context);
    },
  };
}

export function wrapCustomToolDefinitions(
  tools: readonly CustomToolDefinition[] | undefined,
  canUseTool?: CanUseTool,
): LoopTool[] {
  return (tools ?? []).map((tool) => wrapToolWithPermission(toLoopTool(tool), { canUseTool }));
}

export function toLoopTool(tool: CustomToolDefinition): LoopTool {
  const { resultSchema } = tool;
  if (!resultSchema) return tool as unknown as LoopTool;
  const prepareArguments = (input: unknown) => {
    assertValidResult(resultSchema, input);
    return input;
  };
  return { ...tool, prepareArguments } as unknown as LoopTool;
}
