// A draft's card, and later that of its run, stands after the turn whose tool call last produced it.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { getContentBlocks } from "../conversation/turns/messages/message-text.ts";
import type { SessionWorkflows } from "./cells.ts";

const WORKFLOW_DRAFT_TOOLS = new Set(["mcp__workflow__prepare_workflow", "mcp__workflow__prepare_saved_workflow"]);

export interface WorkflowDraftRef {
  toolUseId: string;
  draftId: string;
}

/** Draft id to the id of a tool call. */
export type DraftPlacement = Map<string, string>;

export function collectWorkflowDraftRefs(messages: readonly SDKMessage[]): WorkflowDraftRef[] {
  const calls = new Set<string>();
  const refs: WorkflowDraftRef[] = [];
  for (const message of messages) {
    for (const block of getContentBlocks(message)) {
      if (block.type === "tool_use" && WORKFLOW_DRAFT_TOOLS.has(block.name)) calls.add(block.id);
      if (block.type !== "tool_result" || block.is_error || !calls.has(block.tool_use_id)) continue;
      const parts = Array.isArray(block.content) ? block.content : [{ type: "text", text: block.content } as const];
      const draftId = parts.map((part) => part.type === "text" && draftIdIn(part.text)).find(Boolean);
      if (draftId) refs.push({ toolUseId: block.tool_use_id, draftId });
    }
  }
  return refs;
}

export function buildDraftPlacement(messages: readonly SDKMessage[]): DraftPlacement {
  return new Map(collectWorkflowDraftRefs(messages).map(({ draftId, toolUseId }) => [draftId, toolUseId]));
}

/** Such as those that came from the library. */
export function findUnplaced({ drafts, runs }: SessionWorkflows, placement: DraftPlacement) {
  return {
    drafts: drafts.filter(({ id }) => !placement.has(id)),
    runs: runs.filter(({ draftId }) => draftId === undefined || !placement.has(draftId)),
  };
}

function draftIdIn(text: string | undefined): string | undefined {
  try {
    const { draftId } = JSON.parse(text ?? "");
    return typeof draftId === "string" ? draftId : undefined;
  } catch {
    // The result doesn't name a draft.
    return undefined;
  }
}
