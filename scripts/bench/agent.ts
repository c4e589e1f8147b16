// What the run engine adds to the agent loop: a run of many small tool calls, once with the library alone in a fresh
// process and once through an agent process, with approvals and the durable record. Both are made in turn, and the middle
// of several rounds counts.
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { StatementSync } from "node:sqlite";
import { type ModelServer, type ScriptedStep, startModelServer } from "../../services/local/model-server.ts";
import { openWorkbench } from "../../tests/agent-run/workbench.ts";
import type { Measurement } from "./run.ts";

const BARE_RUN = join(import.meta.dirname, "../agent-bench/bare-run.ts");

/** Milliseconds to the result, from the start and from the first model request. */
interface Times {
  fromStart: number;
  fromRequest: number;
}

const measure: Measurement = async () => {
  const hundred = await compare(100, 7);
  const thousand = await compare(1000, 1);
  return {
    "100 calls, whole / bare from the first request": ratio(hundred, "fromRequest", 1.5),
    "100 calls, whole / bare from the start": ratio(hundred, "fromStart", 1.4),
    "100 calls, writes of the durable record": `${Math.round(await measureRecord(100))} ms`,
    "1000 calls, whole / bare from the first request": ratio(thousand, "fromRequest"),
    "from the query to its first model request": `${Math.round(median(hundred.whole.map(untilRequest)))} ms`,
  };
};
export default measure;

type Comparison = Record<"bare" | "whole", Times[]>;

async function compare(calls: number, rounds: number): Promise<Comparison> {
  const times: Comparison = { bare: [], whole: [] };
  for (let round = 0; round < rounds; round++) {
    times.bare.push(await inFolder((folder) => runBare(folder, calls)));
    times.whole.push(await inFolder((folder) => runWhole(folder, calls)));
  }
  return times;
}

async function runBare(folder: string, calls: number): Promise<Times> {
  const model = await startModelServer(script(calls));
  const start = Date.now();
  const process = fork(BARE_RUN, [JSON.stringify({ folder, url: model.url })], { stdio: "ignore" });
  await once(process, "message");
  const times = timesSince(start, model);
  await model.close();
  return times;
}

async function runWhole(folder: string, calls: number, inProcess = false): Promise<Times> {
  const bench = await openWorkbench({ folder, steps: script(calls), inProcess });
  const start = Date.now();
  let times: Times | undefined;
  for await (const message of bench.adapter.query(bench.query("go"))) {
    if (message.type === "result") times = timesSince(start, bench.model);
  }
  await bench.close();
  return times!;
}

/** Time spent in SQLite by a run of this process. */
async function measureRecord(calls: number): Promise<number> {
  const { run } = StatementSync.prototype;
  let spent = 0;
  StatementSync.prototype.run = function (...args) {
    const start = performance.now();
    try {
      return Reflect.apply(run, this, args);
    } finally {
      spent += performance.now() - start;
    }
  };
  try {
    await inFolder((folder) => runWhole(folder, calls, true));
  } finally {
    StatementSync.prototype.run = run;
  }
  return spent;
}

function script(calls: number): ScriptedStep[] {
  const read: ScriptedStep = { tools: [{ name: "read", args: { path: "note.txt" } }] };
  return [...Array.from({ length: calls }, () => read), { text: "done" }];
}

async function inFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), "agent-bench-"));
  mkdirSync(join(folder, "work"));
  writeFileSync(join(folder, "work/note.txt"), "a short note\n");
  try {
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

function timesSince(start: number, { requests }: ModelServer): Times {
  const now = Date.now();
  return { fromStart: now - start, fromRequest: now - requests[0]!.at };
}

function untilRequest({ fromStart, fromRequest }: Times): number {
  return fromStart - fromRequest;
}

function ratio({ bare, whole }: Comparison, what: keyof Times, goal?: number): string {
  const [ours, theirs] = [whole, bare].map((times) => median(times.map((time) => time[what])));
  const limit = goal ? `, goal ${goal}` : "";
  return `${(ours! / theirs!).toFixed(2)} (${ours} / ${theirs} ms${limit})`;
}

function median(values: number[]): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
