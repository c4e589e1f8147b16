// Runs the agent once against a scripted model and prints what it reports, one line of JSON each.
//
//   npm run try-run -- steps.json "a prompt" [--in-process] [--folder F] [--resume]
//   npm run try-run -- --model ID [--models FILE]
//
// The second form checks a real model that "models.json" names (`try-model.ts`).
//
// "steps.json" holds the model's answers (tests/agent-run/steps has some). `--folder` keeps the data, and `--resume`
// continues the run that is pending there. Ctrl+C pauses the run.
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import type { AgentQueryFunctions } from "../src/main/lib/run/agent-adapter.ts";
import { findDataRoot } from "../src/main/lib/storage/data-root.mjs";
import { openWorkbench } from "../tests/agent-run/workbench.ts";

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    "in-process": { type: "boolean" },
    folder: { type: "string" },
    resume: { type: "boolean" },
    model: { type: "string" },
    models: { type: "string", default: join(findDataRoot().root, "local-service/models.json") },
  },
});
if (values.model) {
  const { tryModel } = await import("./try-model.ts");
  const works = await tryModel(values.model, values.models).catch(({ message }: Error) => console.error(message));
  process.exit(works ? 0 : 1);
}
const [stepsFile, prompt = ""] = positionals;
if (!stepsFile || (!prompt && !values.resume)) {
  console.error('Usage: npm run try-run -- steps.json "a prompt" [--in-process] [--folder F] [--resume]');
  console.error("   or: npm run try-run -- --model ID [--models FILE]");
  process.exit(1);
}

const folder = values.folder ? resolve(values.folder) : await mkdtemp(join(tmpdir(), "try-run-"));
const bench = await openWorkbench({
  folder,
  steps: JSON.parse(await readFile(stepsFile, "utf8")),
  inProcess: values["in-process"],
});
const print = (line: unknown) => console.log(JSON.stringify(line));
const report =
  (callback: string) =>
  (...values: unknown[]) =>
    print({ callback, values });
const callbacks: AgentQueryFunctions = {
  onSessionId: report("onSessionId"),
  onDurablePending: report("onDurablePending"),
  onPiEntryBindings: report("onPiEntryBindings"),
  onModelResolved: report("onModelResolved"),
  onContextWindow: report("onContextWindow"),
  onRetry: report("onRetry"),
  canUseTool: async (toolName, input) => {
    print({ callback: "canUseTool", values: [toolName, input] });
    return { behavior: "allow" };
  },
};

process.on("SIGINT", () => void bench.adapter.suspendAll());
try {
  for await (const message of bench.adapter.query(
    bench.query(prompt, { ...callbacks, durableResume: values.resume }),
  )) {
    print(message);
  }
} catch (error) {
  print({ error: error instanceof Error ? { ...error, message: error.message } : error });
  process.exitCode = 1;
} finally {
  await bench.close();
  if (!values.folder) await rm(folder, { recursive: true });
}
