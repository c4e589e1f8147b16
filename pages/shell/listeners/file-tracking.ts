// Follows the writes of the agent's tools: loads previews again, and marks files in the tree that were just written.
import type { Setter } from "jotai";
import type { SessionStreamEvent } from "../../rules/stream-events.ts";
import { bumpMapKey, setMapKey } from "../../state/collections.ts";
import { recentlyChangedFilesAtom, sessionPreviewVersionAtom } from "../../state/files.ts";
import type { ListenerContext } from "./listener-context.ts";

/** Git commands that may change files on disk. */
const GIT_MUTATION_PATTERN =
  /\bgit\s+(commit|checkout|reset|restore|stash|clean|add|rm|mv|pull|merge|rebase|cherry-pick|revert|switch|am|apply)\b/;

export function followWrites(
  { gitCalls }: ListenerContext,
  sessionId: string,
  event: Extract<SessionStreamEvent, { type: "tool_start" | "tool_result" }>,
  set: Setter,
): void {
  if (event.type === "tool_start") {
    const { toolName, toolUseId, input } = event;
    if (toolName === "Bash" && GIT_MUTATION_PATTERN.test(String(input.command ?? ""))) gitCalls.add(toolUseId);
    return;
  }
  const path = event.isError ? undefined : event.writtenFile?.path;
  // A git command may have changed files even if it failed.
  if (!gitCalls.delete(event.toolUseId) && !path) return;
  set(sessionPreviewVersionAtom, (versions) => bumpMapKey(versions, sessionId));
  if (!path) return;
  set(recentlyChangedFilesAtom, (recent) =>
    setMapKey(recent, sessionId, setMapKey(recent.get(sessionId) ?? new Map(), path, Date.now())),
  );
}
