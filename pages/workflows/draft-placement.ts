// Determines the positions of workflow cards in a conversation. The card of a draft, and later of its run, is shown
// after the turn with the last tool call that produced it. Cards without a tool call, for example from the library, are
// shown at the end. When the run has ended, its card is shown above the message with the result.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";
import { getContentBlocks, isWorkflowResultText } from "../conversation/messages/message-text.ts";
import type { SessionWorkflows } from "./cells.ts";

const WORKFLOW_DRAFT_TOOLS = new Set(["mcp__workflow__prepare_workflow", "mcp__workflow__prepare_saved_workflow"]);

export interface WorkflowDraftRef {
  toolUseId: string;
  draftId: string;
}

/** Maps the id of a draft to the id of a tool call. */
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

/** Returns the messages that contain the results of runs, oldest first. */
export function collectResultMessages(messages: readonly SDKMessage[]): SDKMessage[] {
  return messages.filter((message) => {
    const [first] = message.type === "user" && message.uuid ? getContentBlocks(message) : [];
    return first?.type === "text" && isWorkflowResultText(first.text);
  });
}

/** `results` are the messages with results. `above` maps their ids to the runs whose cards are shown above them. */
export function placeOthers(
  { drafts, runs }: SessionWorkflows,
  placement: DraftPlacement,
  results: readonly SDKMessage[],
) {
  const atEnd: WorkflowRunView[] = [];
  const above = new Map<string, WorkflowRunView[]>();
  for (const run of runs) {
    if (run.draftId !== undefined && placement.has(run.draftId)) continue;
    const { completedAt } = run;
    const result = completedAt !== undefined && results.find(({ _createdAt = Infinity }) => _createdAt >= completedAt);
    if (result) above.set(result.uuid!, [...(above.get(result.uuid!) ?? []), run]);
    else atEnd.push(run);
  }
  return { drafts: drafts.filter(({ id }) => !placement.has(id)), runs: atEnd, above };
}

/** Undefined if the result doesn't name a draft. */
function draftIdIn(text = ""): string | undefined {
  const draftId = parseJsonRecord(text)?.draftId;
  return typeof draftId === "string" ? draftId : undefined;
}
