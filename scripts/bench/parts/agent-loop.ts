// The agent loop's library alone, on a run of many small tool calls: what our own share of such a run is compared with.
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ModelStep } from "../../../services/local/models/model-protocols.ts";
import { type ModelServer, startModelServer } from "../../../services/local/models/model-server.ts";
import { scriptedLimits } from "../../../services/local/test-control.ts";

/** Milliseconds until the result, counted from the start and from the first request to the model. */
export interface Times {
  fromStart: number;
  fromRequest: number;
}

/**
 * Runs the library in a separate process and in a folder of `inFolder`. If a request of our program is given, the same
 * tools and prompt are declared.
 */
export async function runBare(folder: string, calls: number, request?: unknown): Promise<Times> {
  const model = await startModelServer(manyCalls(calls));
  const requestFile = request ? join(folder, "request.json") : undefined;
  if (requestFile) writeFileSync(requestFile, JSON.stringify(request));
  const start = Date.now();
  const run = fork(
    join(import.meta.dirname, "bare-run.ts"),
    [JSON.stringify({ folder, url: model.url, limits: scriptedLimits(), requestFile })],
    {
      stdio: "ignore",
    },
  );
  await once(run, "message");
  const times = timesSince(start, model, calls);
  await model.close();
  return times;
}

/** Fails if the run has ended before it had made all its calls, and so looks fast. */
export function timesSince(start: number, { requests }: ModelServer, calls: number): Times {
  const now = Date.now();
  if (requests.length !== calls + 1) throw new Error(`${requests.length} requests came in place of ${calls + 1}.`);
  return { fromStart: now - start, fromRequest: now - requests[0]!.at };
}

/** Each call differs, since a run that repeats itself is stopped. */
export function manyCalls(calls: number, path = "note.txt"): ModelStep[] {
  const read = (line: number): ModelStep => ({ tools: [{ name: "read", args: { path, offset: line, limit: 1 } }] });
  return [...Array.from({ length: calls }, (_, index) => read(index + 1)), { text: "done" }];
}

/** Creates a temporary folder with the file that the tool calls read. */
export async function inFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), "agent-bench-"));
  mkdirSync(join(folder, "work"));
  writeFileSync(join(folder, "work/note.txt"), "a short note\n".repeat(1000));
  try {
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true });
  }
}
