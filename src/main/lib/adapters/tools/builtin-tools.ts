// The agent loop's file and shell tools, as a run gets them.

import { access, constants, readFile, stat, writeFile } from "node:fs/promises";
import type { AgentRuntimeEnv } from "@velmora/shared/types/agent-runtime.ts";
import type { WrittenFile } from "@velmora/shared/types/files.ts";
import type { AgentLoop, BashOperations, BashToolOptions, LoopTool } from "../../agent-loop/agent-loop.ts";
import { decodeText, encodeLike, isBinary } from "../../files/plain-text.ts";
import { readOutput } from "../../files/program-output.ts";
import type { CanUseTool } from "../../run/agent-adapter.ts";
import { mergeRuntimeEnv } from "../../run/runtime-env.ts";
import { createDocumentAwareReadTool } from "./document-read.ts";
import { findFiles } from "./find-files.ts";
import { searchingGbkToo } from "./gbk-search.ts";
import { resolveToolPath } from "./tool-path.ts";
import { wrapToolWithPermission } from "./tool-permission.ts";
import { createWslBashOperations } from "./wsl-bash.ts";

/** Every transcript keeps these texts. */
const MAX_KEPT_BYTES = 100_000;

/** The agent loop takes every text for UTF-8. A file keeps the character set and the mark that it has. */
export const EDIT_OPERATIONS = {
  access: (path: string) => access(path, constants.R_OK | constants.W_OK),
  readFile: async (path: string) => Buffer.from(decodeText(await readFile(path), { ignoreBOM: true })),
  writeFile: async (path: string, text: string) => writeFile(path, await encodeLike(await readFile(path), text)),
};

export function buildBuiltinToolDefinitions(
  loop: AgentLoop,
  cwd: string,
  canUseTool?: CanUseTool,
  runtimeEnv?: AgentRuntimeEnv,
): LoopTool[] {
  const tools: LoopTool[] = [
    createDocumentAwareReadTool(loop, cwd),
    loop.createBashToolDefinition(cwd, createBashOptions(loop, runtimeEnv)),
    namingItsFile(loop.createEditToolDefinition(cwd, { operations: EDIT_OPERATIONS }), cwd),
    namingItsFile(loop.createWriteToolDefinition(cwd), cwd, readTextBefore),
    searchingGbkToo(loop.createGrepToolDefinition(cwd), cwd),
    loop.createFindToolDefinition(cwd, { operations: { exists, glob: findFiles } }),
    loop.createLsToolDefinition(cwd),
  ];
  return tools.map((tool) => wrapToolWithPermission(tool, { canUseTool }));
}

/** Pages mark what was made and what was changed. When they hear of the call, it is too late to look whether the file was there. */
function namingItsFile(tool: LoopTool, cwd: string, readBefore?: typeof readTextBefore): LoopTool {
  return {
    ...tool,
    async execute(id, input, ...rest) {
      const path = resolveToolPath((input as { path: string }).path, cwd);
      const writtenFile: WrittenFile = { path, existedBefore: await exists(path), ...(await readBefore?.(path)) };
      const result = await tool.execute(id, input, ...rest);
      return { ...result, details: { ...(result.details as object | undefined), writtenFile } };
    },
  };
}

/** A new text tells nothing of the one that it replaces. */
async function readTextBefore(path: string): Promise<Pick<WrittenFile, "textBefore">> {
  const info = await stat(path).catch(() => undefined);
  if (!info?.isFile() || info.size > MAX_KEPT_BYTES) return {};
  const bytes = await readFile(path).catch(() => undefined);
  return bytes && !isBinary(bytes) ? { textBefore: decodeText(bytes) } : {};
}

function createBashOptions(loop: AgentLoop, runtimeEnv?: AgentRuntimeEnv): BashToolOptions {
  const options = createVelmoraBashToolOptions(runtimeEnv);
  if (runtimeEnv?.shellKind !== "git-bash") return options;
  return { ...options, operations: withReadableOutput(loop.createLocalBashOperations(options)) };
}

/** The agent loop takes all output for UTF-8, and Windows' own programs print GBK. */
function withReadableOutput(operations: BashOperations): BashOperations {
  return {
    async exec(command, cwd, options) {
      const output = readOutput(options.onData);
      try {
        return await operations.exec(command, cwd, { ...options, onData: output.write });
      } finally {
        output.end();
      }
    },
  };
}

export function createVelmoraBashToolOptions(runtimeEnv?: AgentRuntimeEnv): BashToolOptions {
  const options: BashToolOptions = {
    // Commands have no business with the session's file, id or model, nor with the agent loop's own settings.
    exposeSessionEnvironment: false,
    spawnHook: ({ env: { PI_OFFLINE, PI_CODING_AGENT_DIR, ...env }, ...context }) => ({
      ...context,
      // Nobody can type into an editor that Git opens for a message. This one takes over the message as it stands.
      env: { ...mergeRuntimeEnv(env, runtimeEnv?.env), GIT_EDITOR: "true" },
    }),
  };
  if (runtimeEnv?.shellKind === "wsl") options.operations = createWslBashOperations(runtimeEnv);
  else if (runtimeEnv?.shellPath) options.shellPath = runtimeEnv.shellPath;
  return options;
}

async function exists(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined)) !== undefined;
}
