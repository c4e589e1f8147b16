// A session store on a data root of its own, with one workspace, for tests.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentSessionIndex } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { getAgentSessionMessagesPath, getAgentSessionsIndexPath } from "../storage/config-paths.ts";
import { useTestDataRoot as installTestDataRoot } from "../storage/test-data-root.ts";
import { createSessionIndex } from "./session-index.ts";
import { createSessionSearch } from "./transcript-search.ts";
import { createSessionTranscripts } from "./transcripts.ts";

export const workspace: AgentWorkspace = { id: "w1", name: "网站", slug: "site", createdAt: 1, updatedAt: 1 };

export function openTestSessions() {
  const { root, remove } = installTestDataRoot();
  const project = join(root, "project");
  mkdirSync(project);
  const workspaces = {
    getAgentWorkspace: (id: string) => (id === workspace.id ? workspace : undefined),
    listAgentWorkspaces: () => [workspace],
    getWorkspaceFilesPath: () => project,
  };
  const index = createSessionIndex({ ...workspaces, defaultReasoningLevel: () => "high" });
  const usage: unknown[][] = [];
  const transcripts = createSessionTranscripts(index, (...event) => void usage.push(event));
  const search = createSessionSearch(index, workspaces.listAgentWorkspaces);
  return { root, project, workspaces, usage, ...index, ...transcripts, ...search, [Symbol.dispose]: remove };
}

export function writeIndex(index: unknown): void {
  writeFileSync(getAgentSessionsIndexPath(), typeof index === "string" ? index : JSON.stringify(index));
}

export function readIndex(): AgentSessionIndex {
  return JSON.parse(readFileSync(getAgentSessionsIndexPath(), "utf8"));
}

export function writeLines(sessionId: string, lines: readonly unknown[]): void {
  const text = lines.map((line) => `${typeof line === "string" ? line : JSON.stringify(line)}\n`).join("");
  writeFileSync(getAgentSessionMessagesPath(sessionId), text);
}

export function readText(sessionId: string): string {
  return readFileSync(getAgentSessionMessagesPath(sessionId), "utf8");
}

export function userLine(uuid: string, text = uuid) {
  return {
    type: "user" as const,
    uuid,
    message: { content: [{ type: "text" as const, text }] },
    parent_tool_use_id: null,
  };
}

export function assistantLine(uuid: string, text = uuid) {
  return { ...userLine(uuid, text), type: "assistant" as const };
}
