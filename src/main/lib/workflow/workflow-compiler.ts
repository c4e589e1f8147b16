// Compiles a workflow script in a process of its own, one for each compile. The TypeScript library is large and works
// in one long stretch, and the core would keep a thread's memory after its end.
import { fileURLToPath } from "node:url";
import {
  COMPILE_TIMEOUT_MESSAGE,
  type CompiledWorkflow,
  type CompileReply,
} from "@velmora/dynamic-workflow/compiler/compiled-workflow.ts";
import type { Child, Utility } from "../../../host/host.ts";
import { utility as systemUtility } from "../../../host/utility/utility.ts";

const WORKER_PATH = fileURLToPath(new URL("workflow-compiler-worker.ts", import.meta.url));
/** Helpers are inlined at every call, so even a short script can take for ever. */
const COMPILE_TIME_MS = 60_000;

/** After its answer the worker is told to end, since killing a process holds up the core on some systems. */
export type CompileRequest = { script: string; timeoutMs: number } | "end";

const workers = new Set<Child>();

process.once("exit", () => {
  for (const worker of workers) worker.kill();
});

/** Rejects with the text for the script's author. */
export async function compileWorkflow(
  script: string,
  { utility = systemUtility, timeoutMs = COMPILE_TIME_MS }: { utility?: Utility; timeoutMs?: number } = {},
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
  post({ script, timeoutMs });

  const code = await ended.promise.finally(() => {
    clearTimeout(timer);
    workers.delete(worker);
    worker.kill();
  });
  if (reply?.ok) return reply.compiled;
  // A signal leaves no code.
  throw new Error(reply?.message ?? `工作流预检进程退出（${code ?? 1}），请重新尝试。`);
}
