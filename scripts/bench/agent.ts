// What the adapter adds to the agent loop: a run of many small tool calls, once with the library alone in a fresh
// process and once through an agent process, with approvals and the durable record. Several rounds alternate
// between both, and the middle result counts.
import { StatementSync } from "node:sqlite";
import { openWorkbench } from "../../tests/agent-run/workbench.ts";
import { inFolder, manyCalls, runBare, type Times, timesSince } from "./parts/agent-loop.ts";
import { type Measurement, middle } from "./parts/figures.ts";

const measure: Measurement = async () => {
  const hundred = await compare(100, 7);
  const thousand = await compare(1000, 1);
  return {
    "100 calls, whole / bare from the first request": ratio(hundred, "fromRequest", 1.5),
    "100 calls, whole / bare from the start": ratio(hundred, "fromStart", 1.4),
    "100 calls, writes of the durable record": `${Math.round(await measureRecord(100))} ms`,
    "1000 calls, whole / bare from the first request": ratio(thousand, "fromRequest"),
    "from the query to its first model request": `${Math.round(middle(hundred.whole.map(untilRequest)))} ms`,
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

async function runWhole(folder: string, calls: number, inProcess = false): Promise<Times> {
  const bench = await openWorkbench({ folder, steps: manyCalls(calls), inProcess });
  const start = Date.now();
  let times: Times | undefined;
  for await (const message of bench.adapter.query(bench.query("go"))) {
    if (message.type === "result") times = timesSince(start, bench.model, calls);
  }
  await bench.close();
  return times!;
}

/** Milliseconds that a run in this process spends in SQLite. */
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

function untilRequest({ fromStart, fromRequest }: Times): number {
  return fromStart - fromRequest;
}

function ratio({ bare, whole }: Comparison, what: keyof Times, goal?: number): string {
  const [ours, theirs] = [whole, bare].map((times) => middle(times.map((time) => time[what])));
  const limit = goal ? `, goal ${goal}` : "";
  return `${(ours! / theirs!).toFixed(2)} (${ours} / ${theirs} ms${limit})`;
}
