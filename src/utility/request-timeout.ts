// How long an agent process waits for the core's answer. This depends on how long the person or the tool may take.
import { AUTOMATION_RUN_TIMEOUT_MS } from "@velmora/shared/config/automation-defaults.ts";
import type { CustomToolDescriptor } from "@velmora/shared/types/agent-runtime.ts";
import { REQUEST_TIMEOUT_MS } from "../main/lib/run/process-dialogue.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;

const ASK_USER_QUESTION_TIMEOUT_MS = 15 * MINUTE;
/** Some wait for a person, such as those of the browser for the answer to its notice. */
const OWN_TOOL_TIMEOUT_MS = 15 * MINUTE;
const IMAGE_GENERATION_TOOL_TIMEOUT_MS = 8 * MINUTE;
const VIDEO_TOOL_TIMEOUT_MS = 20 * MINUTE;
const DELEGATION_SECONDS = 3600;
const LONGEST_DELEGATION_SECONDS = 7200;
/** Lets the tool's own answer about its time limit come first. */
const DELEGATION_GRACE_MS = 30 * SECOND;

/** For these tools, a person must first read something and decide. */
const USER_APPROVAL_TOOLS = new Set([
  "AskUserQuestion",
  "ExitPlanMode",
  "mcp__collaboration__create_specialist",
  "mcp__collaboration__update_specialist",
  "mcp__collaboration__delete_specialist",
  "mcp__collaboration__create_library_skill",
  "mcp__collaboration__update_library_skill",
  "mcp__collaboration__set_library_skill_enabled",
]);

/** The tools with a limit of their own. */
const LONG_TOOLS: Record<string, (input: Record<string, unknown>) => number> = {
  mcp__velmora_image__generate_image: () => IMAGE_GENERATION_TOOL_TIMEOUT_MS,
  mcp__velmora_video__generate_video: () => VIDEO_TOOL_TIMEOUT_MS,
  mcp__velmora_video__get_video_status: () => VIDEO_TOOL_TIMEOUT_MS,
  mcp__collaboration__wait_for_delegations: ({ timeoutSeconds }) => {
    const seconds = typeof timeoutSeconds === "number" ? Math.max(0, timeoutSeconds) : DELEGATION_SECONDS;
    return Math.min(seconds, LONGEST_DELEGATION_SECONDS) * SECOND + DELEGATION_GRACE_MS;
  },
  mcp__automation__run_automation_now: () => AUTOMATION_RUN_TIMEOUT_MS + DELEGATION_GRACE_MS,
  mcp__collaboration__continue_delegation: () => DELEGATION_SECONDS * SECOND + DELEGATION_GRACE_MS,
};

/**
 * A person may come back to a question hours later. Only a run that nobody watches continues without an answer.
 */
export function approvalTimeoutMs(toolName: string, isUnattended?: boolean): number {
  if (!isUnattended) return Number.POSITIVE_INFINITY;
  return USER_APPROVAL_TOOLS.has(toolName) ? ASK_USER_QUESTION_TIMEOUT_MS : REQUEST_TIMEOUT_MS;
}

export function toolTimeoutMs(
  { name, exposure }: Pick<CustomToolDescriptor, "name" | "exposure">,
  input: Record<string, unknown>,
): number {
  if (Object.hasOwn(LONG_TOOLS, name)) return LONG_TOOLS[name]!(input);
  // Tools of MCP servers have no limit here, since the core ends calls that make no progress.
  return exposure === "deferred" ? Number.POSITIVE_INFINITY : OWN_TOOL_TIMEOUT_MS;
}
