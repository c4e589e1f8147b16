// Runs a script once: an engine here, the script in a process of its own, and the lines between them. A sandbox that dies
// only interrupts its run, which can then be resumed.
import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { createInterface } from "node:readline";
import { setImmediate } from "node:timers/promises";
import { WorkflowEngine, type WorkflowEngineConfig } from "@velmora/dynamic-workflow/engine/engine.ts";
import { WorkflowError } from "@velmora/dynamic-workflow/engine/errors.ts";
import type { EngineSink, RunSettlement, WorkflowDriver } from "@velmora/dynamic-workflow/engine/types.ts";
import { createMessageHandler, textOf } from "./child-messages.ts";
import { type EntryFileWarning, writeEntryFile } from "./entry-file.ts";
import { startSandbox } from "./sandbox-process.ts";

const DEFAULT_MAX_OLD_SPACE_MB = 256;
const STDERR_LIMIT = 65_536;
/** How long the lines of a script may keep the event loop before others may go on. */
const SLICE_MS = 5;

export interface RunScriptOptions extends Omit<WorkflowEngineConfig, "runId" | "driver"> {
  runId?: string;
  /** Without it, `scriptText` is lowered here. */
  lowered?: string;
  makeDriver(sink: EngineSink): WorkflowDriver;
  /** Its reason is "interrupted", "model", `{ superseded: runId }`, or anything else for the user's stop. */
  signal?: AbortSignal;
  timeoutMs?: number;
  maxOldSpaceSizeMb?: number;
  onWarning?(warning: EntryFileWarning): void;
}

/** Once the engine exists, this doesn't reject. */
export async function runWorkflowScript(options: RunScriptOptions): Promise<RunSettlement> {
  const { runId = "run", cwd = process.cwd(), args, maxOldSpaceSizeMb = DEFAULT_MAX_OLD_SPACE_MB } = options;
  const lowered = options.lowered ?? (await lower(options.scriptText));
  const driver = options.makeDriver(createSink(() => engine));
  const engine: WorkflowEngine = new WorkflowEngine({ ...options, runId, driver });

  let child: ChildProcessWithoutNullStreams;
  try {
    const entry = writeEntryFile({ runId, cwd, payload: { lowered, args, maxOldSpaceSizeMb } }, options.onWarning);
    child = startSandbox(entry.path, cwd, maxOldSpaceSizeMb);
  } catch (error) {
    interrupt(engine, couldNotStart(error));
    return engine.settled;
  }
  return bridge(engine, child, { ...options, runId });
}

/** The lowering brings the TypeScript library with it. */
async function lower(scriptText: string | undefined): Promise<string> {
  if (scriptText === undefined) throw new Error("runWorkflowScript: pass either scriptText or lowered");
  const { lowerWorkflowScript } = await import("@velmora/dynamic-workflow/lowering/lower.ts");
  const result = lowerWorkflowScript(scriptText);
  if (result.ok) return result.lowered.code;
  const problems = result.diagnostics.map(({ line, column, message }) => `${line}:${column} ${message}`).join("; ");
  throw new Error(`runWorkflowScript: the script failed compilation/analysis and is not run degraded: ${problems}`);
}

/** The driver is made before the engine that it talks to. */
function createSink(engine: () => EngineSink): EngineSink {
  return {
    askSubmitAttempted: (instance, payload) => engine().askSubmitAttempted(instance, payload),
    askTurnEnded: (instance, finalText) => engine().askTurnEnded(instance, finalText),
    askProgress: (instance, progress) => engine().askProgress(instance, progress),
    askStats: (instance, stats) => engine().askStats(instance, stats),
    askFailed: (instance, error) => engine().askFailed(instance, error),
    stopRun: (error) => engine().stopRun(error),
    askWaiting: (instance, info) => engine().askWaiting(instance, info),
    askExecuting: (instance) => engine().askExecuting(instance),
    askMutating: (instance) => engine().askMutating(instance),
    concurrencyChanged: (change) => engine().concurrencyChanged(change),
    runStalled: (info) => engine().runStalled(info),
    replayed: () => engine().replayed(),
    isInterrupted: () => engine().isInterrupted(),
  };
}

async function bridge(
  engine: WorkflowEngine,
  child: ChildProcessWithoutNullStreams,
  { runId, signal, timeoutMs }: RunScriptOptions & { runId: string },
): Promise<RunSettlement> {
  let errorOutput = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errorOutput += text;
    if (Buffer.byteLength(errorOutput) > STDERR_LIMIT) errorOutput = errorOutput.slice(-STDERR_LIMIT);
  });
  // Write errors are ignored, because the end of the process explains them.
  child.stdin.on("error", () => {});
  child.on("error", (error) => interrupt(engine, couldNotStart(error)));
  const closed = new Promise<string>((resolve) =>
    child.once("close", (code, killedBy) =>
      resolve(`The workflow sandbox process exited (code=${code}, signal=${killedBy}) before completing`),
    ),
  );

  const onAbort = () => stopFor(engine, signal?.reason, runId);
  const onTimeout = () =>
    interrupt(engine, `The workflow sandbox process exceeded its wall-clock timeout of ${timeoutMs}ms`);
  const timer = timeoutMs === undefined ? undefined : setTimeout(onTimeout, timeoutMs);
  const over = new AbortController();
  signal?.addEventListener("abort", onAbort, { signal: over.signal });
  if (signal?.aborted) onAbort();
  else {
    takeLines(engine, child, over.signal)
      .then(() => closed)
      .then((exit) => errorOutput.trim() || exit, textOf)
      .then((message) => interrupt(engine, message));
  }

  const settlement = await engine.settled;
  over.abort();
  clearTimeout(timer);
  child.kill("SIGKILL");
  child.stdout.destroy();
  await closed;
  return settlement;
}

/** While lines wait here the child's output is not read, so a script that talks without end has to wait too. */
async function takeLines(engine: WorkflowEngine, child: ChildProcessWithoutNullStreams, over: AbortSignal) {
  const handle = createMessageHandler(engine, (response) => {
    if (child.stdin.writable) child.stdin.write(`${toLine(response)}\n`);
  });
  let sliceStart = performance.now();
  for await (const line of createInterface({ input: child.stdout, signal: over })) {
    if (over.aborted) return;
    if (line.trim()) handle(parseLine(line));
    if (performance.now() - sliceStart < SLICE_MS) continue;
    await setImmediate();
    sliceStart = performance.now();
  }
}

function parseLine(line: string) {
  try {
    return JSON.parse(line);
  } catch (cause) {
    throw new Error(`The workflow sandbox process emitted a line that is not valid NDJSON: ${line}`, { cause });
  }
}

/** The line reader also breaks at these two, which JSON leaves as they are. */
function toLine(message: object): string {
  return JSON.stringify(message).replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029");
}

function stopFor(engine: WorkflowEngine, reason: unknown, runId: string): void {
  const { superseded } = Object(reason) as { superseded?: unknown };
  if (reason === "interrupted") {
    interrupt(
      engine,
      `dynamic workflow run ${runId} was interrupted: the owning session closed before the run settled`,
    );
  } else if (typeof superseded === "string" && superseded) engine.stop("superseded", undefined, superseded);
  else engine.stop(reason === "model" ? "model" : "user");
}

function interrupt(engine: WorkflowEngine, message: string): void {
  engine.stop("interrupted", new WorkflowError("Interrupted", message));
}

const couldNotStart = (error: unknown) => `Could not start the workflow sandbox process: ${textOf(error)}`;
