// Compiles a workflow script in a process of its own. The TypeScript library is large and would block the core, and
// after a thread had ended, the core would still keep its memory.
import { fileURLToPath } from "node:url";
import {
  COMPILE_TIMEOUT_MESSAGE,
  type CompiledWorkflow,
  type CompileReply,
} from "@velmora/dynamic-workflow/compiler/compiled-workflow.ts";
import type { Child, Utility } from "../../../host/host.ts";
import { utility as systemUtility } from "../../../host/utility/utility.ts";

const WORKER_PATH = fileURLToPath(new URL("workflow-compiler-worker.ts", import.meta.url));
/** A limit, because helper functions are inlined at every call, and even a short script could take for ever. */
const COMPILE_TIME_MS = 60_000;

/** "end" tells the worker to end itself after its answer. Killing a process blocks the core on some systems. */
export type CompileRequest = { script: string; isKnown?: boolean; timeoutMs: number } | "end";

const workers = new Set<Child>();

process.once("exit", () => {
  for (const worker of workers) worker.kill();
});

/**
 * Rejects with an error text for the script's author. Set `isKnown` for a script that was accepted before, so that a run
 * or a saved workflow isn't lost when the checks get stricter.
 */
export async function compileWorkflow(
  script: string,
  {
    utility = systemUtility,
    timeoutMs = COMPILE_TIME_MS,
    isKnown,
  }: { utility?: Utility; timeoutMs?: number; isKnown?: boolean } = {},
): Promise<CompiledWorkflow> {
  const env = process.env as Record<string, string>;
  const worker = utility.fork(WORKER_PATH, { name: "Velmora Workflow Compiler", env });
  const post = (request: CompileRequest) => worker.post(request);
  const ended = Promise.withResolvers<number | null>();
  let reply: CompileReply | undefined;

  const timer = setTimeout(() => {
    reply ??= { ok: false, message: COMPILE_TIMEOUT_MESSAGE };
    worker.kill();
  }, timeoutMs);
  workers.add(worker);
  worker.on("exit", ended.resolve);
  worker.on("error", ended.reject);
  worker.on("message", (value) => {
    reply ??= value as CompileReply;
    post("end");
  });
  post({ script, isKnown, timeoutMs });

  const code = await ended.promise.finally(() => {
    clearTimeout(timer);
    workers.delete(worker);
    worker.kill();
  });
  if (reply?.ok) return reply.compiled;
  // If a signal has ended the process, there is no code.
  throw new Error(reply?.message ?? `工作流预检进程退出（${code ?? 1}），请重新尝试。`);
}
