// The files that the tools of a turn have written or read.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { WRITING_TOOLS } from "@velmora/shared/utils/command-safety.ts";
import { namedPath } from "../../rules/artifacts.ts";
import { baseName } from "../../rules/paths.ts";
import { getContentBlocks } from "../messages/message-text.ts";

/** Returns each path once. Calls without a result are included, because they may still be running. */
export function collectWrittenFilePaths(messages: SDKMessage[], tools: readonly string[] = WRITING_TOOLS): string[] {
  const blocks = (type: SDKMessage["type"]) =>
    messages.filter((message) => message.type === type).flatMap(getContentBlocks);
  const failed = new Set(
    blocks("user").flatMap((block) => (block.type === "tool_result" && block.is_error ? [block.tool_use_id] : [])),
  );
  const paths = blocks("assistant").flatMap((block) =>
    block.type === "tool_use" && tools.includes(block.name) && !failed.has(block.id) ? [namedPath(block)] : [],
  );
  return [...new Set(paths.filter((path) => path !== undefined))];
}

/** Maps names in the answer to the paths of their files. Names that several files share are left out. */
export function buildFileNameMap(messages: SDKMessage[]): Map<string, string> {
  const paths = new Map<string, string>();
  const ambiguous = new Set<string>();
  for (const path of collectWrittenFilePaths(messages, [...WRITING_TOOLS, "Read"])) {
    const name = baseName(path);
    if (paths.has(name)) ambiguous.add(name);
    paths.set(name, path);
  }
  for (const name of ambiguous) paths.delete(name);
  return paths;
}
