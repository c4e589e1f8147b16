// Compiles a workflow script in a process of its own, one for each compile. The TypeScript library is large and works
// in one long stretch, and the core would keep a thread's memory after its end.
import { fileURLToPath } from "node:url";
import type { CompiledWorkflow, CompileReply } from "@velmora/dynamic-workflow/compiler/compiled-workflow.ts";
import type { Utility } from "../../../host/host.ts";
import { utility as systemUtility } from "../../../host/utility/utility.ts";

const WORKER_PATH = fileURLToPath(new URL("workflow-compiler-worker.ts", import.meta.url));
/** Helpers are inlined at every call, so even a short script can take for ever. */
const COMPILE_TIME_MS = 60_000;

export interface CompileRequest {
  script: string;
  timeoutMs: number;
}

/** Rejects with the text for the script's author. */
export function compileWorkflow(
  script: string,
  { utility = systemUtility, timeoutMs = COMPILE_TIME_MS }: { utility?: Utility; timeoutMs?: number } = {},
): Promise<CompiledWorkflow> {
  const { promise, resolve, reject } = Promise.withResolvers<CompiledWorkflow>();
  const env = process.env as Record<string, string>;
  const worker = utility.fork(WORKER_PATH, { name: "Velmora Workflow Compiler", env });
  const timer = setTimeout(() => reject(new Error("工作流预检超时，请简化脚本后重试。")), timeoutMs);
  const forgetAtQuit = endAtQuit(() => worker.kill());

  worker.on("message", (value) => {
    const reply = value as CompileReply;
    if (reply.ok) resolve(reply.compiled);
    else reject(new Error(reply.message));
  });
  worker.on("error", reject);
  // A signal leaves no code.
  worker.on("exit", (code) => reject(new Error(`工作流预检进程退出（${code ?? 1}），请重新尝试。`)));
  worker.post({ script, timeoutMs } satisfies CompileRequest);

  return promise.finally(() => {
    clearTimeout(timer);
    forgetAtQuit();
    worker.kill();
  });
}

const running = new Set<() => void>();

function endAtQuit(end: () => void): () => void {
  running.add(end);
  return () => running.delete(end);
}

process.once("exit", () => {
  for (const end of running) end();
});
