// Refuses a call that would look at a disk or share that doesn't answer. The agent's process would hang there: the run
// wouldn't end, and after a stop its record might stay locked.
import type { ExtensionFactory } from "../../agent-loop/agent-loop.ts";
import type { AgentQuery } from "../../run/agent-adapter.ts";
import { awayDisks, DiskAwayError } from "../../storage/away-disks.ts";
import { resolveToolPath } from "./tool-path.ts";

/** Those of the agent loop itself. Without a path, they work in the working folder. */
const FILE_TOOLS = ["read", "write", "edit", "bash", "grep", "find", "ls"];

/**
 * Must come before whatever else looks at the place of a call. `awaitFolder` asks the core, which knows whether the disk
 * has been silent for long already.
 */
export const awayFilesExtension =
  (cwd: string, awaitFolder: AgentQuery["awaitFolder"]): ExtensionFactory =>
  (api) => {
    const waitFor = async (place: string, signal?: AbortSignal) => {
      const wasGivenUp = (await awaitFolder?.(place, signal).catch(() => true)) ?? true;
      // Another process has asked for the core, so this one may hear the answer a moment later.
      if (!wasGivenUp) await awayDisks.whileSilent(place);
    };
    // Another disk is asked by a process of its own. It starts while the model writes, so that no call waits for that.
    // If it fails, the call asks again, and tells.
    api.on("message_start", ({ message }) => {
      if (message.role === "assistant") awayDisks.ask([cwd]).catch(() => {});
    });
    api.on("tool_call", async ({ toolName, input }, { signal }) => {
      if (!FILE_TOOLS.includes(toolName)) return undefined;
      const { path = "" } = input as { path?: unknown };
      const place = resolveToolPath(String(path), cwd);
      await awayDisks.ask([place]);
      const silence = awayDisks.whileSilent(place);
      if (silence) await Promise.race([silence, waitFor(place, signal)]);
      return awayDisks.isAway(place) ? { block: true, reason: new DiskAwayError(place).message } : undefined;
    });
    // After a call, instructions are looked for in the folder.
    api.on("tool_result", () => awayDisks.ask([cwd]));
  };
