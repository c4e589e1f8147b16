// When the index of sessions is damaged and has no copy, the transcripts tell which works there are. What only the
// index knew, such as marks and chosen models, is gone.
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { basename } from "node:path";
import { normalizePersistedSDKMessage, parseJsonlLenient, splitTranscriptLines } from "@velmora/session-core/read.ts";
import { PERSONAL_DEFAULT_AGENT_SESSION_TITLE } from "@velmora/shared/config/session-titles.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import {
  getAgentSessionMessagesPath,
  getAgentSessionsDir,
  getSdkSessionsDir,
  resolveAgentSessionWorkspacePath,
} from "../storage/config-paths.ts";
import { readWorkspacesForChange } from "../workspaces/workspace-index.ts";
import { createFallbackTitle, firstSubstantiveUserMessage } from "./title-text.ts";

const TRANSCRIPT = ".jsonl";

/** `known` are the records that could still be read. */
export function findLostSessions(known: readonly AgentSessionMeta[]): AgentSessionMeta[] {
  const ids = readdirSync(getAgentSessionsDir())
    .filter((name) => name.endsWith(TRANSCRIPT))
    .map((name) => basename(name, TRANSCRIPT));
  return [...known, ...ids.filter((id) => !known.some((session) => session.id === id)).map(describe)];
}

function describe(id: string): AgentSessionMeta {
  const path = getAgentSessionMessagesPath(id);
  const { birthtimeMs, mtimeMs } = statSync(path);
  const lines = parseJsonlLenient(splitTranscriptLines(readTranscript(path)), `重建工作 (${id})`).filter(isRecord);
  const question = firstSubstantiveUserMessage(lines.map(normalizePersistedSDKMessage));
  const workspace = readWorkspacesForChange().find(({ slug }) =>
    existsSync(resolveAgentSessionWorkspacePath(slug, id)),
  );
  const memoryId = lines.findLast((line) => typeof line.session_id === "string")?.session_id as string | undefined;
  return {
    id,
    title: (question && createFallbackTitle(question)) || PERSONAL_DEFAULT_AGENT_SESSION_TITLE,
    createdAt: Math.round(birthtimeMs),
    updatedAt: Math.round(mtimeMs),
    ...(workspace && { workspaceId: workspace.id, agentCwdMode: "project" }),
    ...(memoryId && holdsMemory(memoryId) && { sdkSessionId: memoryId }),
  };
}

/**
 * Whether the agent loop has a memory of the conversation. Sessions of the retired runtime have none, and their next
 * message begins a new one.
 */
function holdsMemory(id: string): boolean {
  const folder = getSdkSessionsDir();
  return existsSync(folder) && readdirSync(folder).some((name) => name.endsWith(TRANSCRIPT) && name.includes(id));
}

/** Returns nothing if the transcript can't be read, so that the other sessions can still be restored. */
function readTranscript(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    console.warn(`[Agent 会话] 无法读取工作记录: ${path}`, error);
    return "";
  }
}
