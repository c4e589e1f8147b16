// What compiling a workflow costs: a long script beside a short one, and the process that asks for it, as the core does.
import { monitorEventLoopDelay } from "node:perf_hooks";
import { compileWorkflow } from "../../src/main/lib/workflow/workflow-compiler.ts";
import { type Measurement, middle } from "./parts/figures.ts";

const ROUNDS = 5;

const measure: Measurement = async () => {
  // The first worker fills the cache of compiled code.
  await timeCompile(1);
  const memoryBefore = process.memoryUsage.rss();
  const delay = monitorEventLoopDelay({ resolution: 1 });
  const short: number[] = [];
  const long: number[] = [];
  delay.enable();
  for (let round = 0; round < ROUNDS; round++) {
    short.push(await timeCompile(5));
    long.push(await timeCompile(50));
  }
  delay.disable();
  return {
    "compiling a workflow of 5 steps": `${middle(short).toFixed(0)} ms`,
    "a workflow of 50 steps, beside one of 5": { value: middle(long) / middle(short), unit: "times", goal: 2 },
    "memory after ten compiles, beside before": {
      value: process.memoryUsage.rss() / memoryBefore,
      unit: "times",
      goal: 1.1,
    },
    "longest hold of the event loop in a compile": { value: delay.max / 1e6, unit: "ms", goal: 50 },
  };
};
export default measure;

/** Five roles work one after another. Each phase has five steps, and each step uses the result of the one before. */
async function timeCompile(steps: number): Promise<number> {
  const roles = Array.from({ length: 5 }, (_, role) => `const role${role} = agent("角色${role}");`);
  const asks = Array.from(
    { length: steps },
    (_, step) => `${step % 5 === 0 ? `phase("阶段${step}");` : ""}
      interface Result${step} { summary: string; points: { title: string; weight?: number }[] }
      const result${step + 1} = await role${step % 5}.ask<Result${step}>(JSON.stringify(result${step}));`,
  );
  const begun = performance.now();
  await compileWorkflow(["const result0 = args;", ...roles, ...asks, `return result${steps};`].join("\n"));
  return performance.now() - begun;
}
