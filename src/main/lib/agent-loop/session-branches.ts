// Creates branches of the agent loop's memory, in which a conversation continues from an earlier message. Each is
// written to a new file. Reading a long one takes seconds, so this must not run in the core's main thread.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writeTextFileAtomic } from "../storage/safe-file.ts";
import { loadAgentLoop, type SessionManager } from "./agent-loop.ts";

export interface ConversationFile {
  sdkSessionId: string;
  file: string;
  entryIds: ReadonlySet<string>;
}

export interface ConversationBranches {
  /**
   * The conversation up to this entry, including the results of its tool calls. Undefined if the agent loop has created
   * no branch.
   */
  upTo(file: string, cwd: string, entryId: string): ConversationFile | undefined;
  /** The conversation before this entry, which must be a user message. */
  before(file: string, cwd: string, entryId: string): ConversationFile | undefined;
  /** A copy for a session with another working folder. `rewrite` replaces the folder in each text. */
  copy(file: string, cwd: string, rewrite: (text: string) => string): ConversationFile | undefined;
  isUserMessage(file: string, cwd: string, entryId: string): boolean;
}

export async function loadConversationBranches(agentDir: string): Promise<ConversationBranches> {
  const folder = join(agentDir, "sessions");
  const { SessionManager } = await loadAgentLoop(agentDir);
  // Opened anew each time, because a manager changes to the branch that it creates.
  const open = (file: string, cwd: string) => SessionManager.open(file, folder, cwd);

  const upTo: ConversationBranches["upTo"] = (file, cwd, entryId) => {
    const manager = open(file, cwd);
    const branch = manager.createBranchedSession(findLastResult(manager, entryId));
    return branch && existsSync(branch) ? describe(open(branch, cwd)) : undefined;
  };

  return {
    upTo,
    before(file, cwd, entryId) {
      const branch = upTo(file, cwd, entryId);
      if (!branch) return undefined;
      const lines = readFileSync(branch.file, "utf8").trimEnd().split("\n");
      // If there is anything after the message, the branch can't be cut here.
      if (JSON.parse(lines.at(-1)!).id !== entryId) return undefined;
      writeTextFileAtomic(branch.file, `${lines.slice(0, -1).join("\n")}\n`);
      return describe(open(branch.file, cwd));
    },
    copy(file, cwd, rewrite) {
      const copy = SessionManager.forkFrom(file, cwd, folder).getSessionFile();
      if (!copy || !existsSync(copy)) return undefined;
      const lines = readFileSync(copy, "utf8").trimEnd().split("\n");
      writeTextFileAtomic(copy, `${lines.map((line) => rewriteTexts(line, rewrite)).join("\n")}\n`);
      return describe(open(copy, cwd));
    },
    isUserMessage(file, cwd, entryId) {
      const entry = open(file, cwd).getEntry(entryId);
      return entry?.type === "message" && entry.message.role === "user";
    },
  };
}

/** Without these results, the model would be told that its calls had none. */
function findLastResult(manager: SessionManager, entryId: string): string {
  let last = entryId;
  for (const entry of manager.getEntries()) {
    if (entry.type === "message" && entry.message.role === "toolResult" && entry.parentId === last) last = entry.id;
  }
  return last;
}

/**
 * Thoughts aren't changed, because they are signed. Neither is the system prompt, on which the signatures and the
 * provider's cache depend: the next run tells the model what has changed in it.
 */
function rewriteTexts(line: string, rewrite: (text: string) => string): string {
  const entry = JSON.parse(line, function (this: { type?: string }, _key, value) {
    return typeof value === "string" && this.type !== "thinking" ? rewrite(value) : value;
  });
  return entry.message?.role === "system" ? line : JSON.stringify(entry);
}

function describe(manager: SessionManager): ConversationFile | undefined {
  const file = manager.getSessionFile();
  if (!file || !existsSync(file)) return undefined;
  return { sdkSessionId: manager.getSessionId(), file, entryIds: new Set(manager.getEntries().map(({ id }) => id)) };
}
