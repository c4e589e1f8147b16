import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test } from "vitest";

const MODULES = [
  "models/model-channel-check.ts",
  "models/delegation-models.ts",
  "models/subscription-oauth.ts",
  "adapters/models/pi-model-defaults.ts",
  "adapters/models/pi-thinking-level.ts",
].map((name) => new URL(`../${name}`, import.meta.url).href);

const SCRIPT = `
  import { registerHooks } from "node:module";
  const loaded = [];
  registerHooks({ load: (url, context, next) => (loaded.push(url), next(url, context)) });
  for (const module of ${JSON.stringify(MODULES)}) await import(module);
  const seen = () => loaded.filter((url) => url.includes("@earendil-works")).length;
  const before = seen();
  const { resolvePiReasoningCapability } = await import(${JSON.stringify(MODULES[3])});
  await resolvePiReasoningCapability("openai", "gpt-5.6");
  const agentLoop = loaded.filter((url) => url.includes("pi-coding-agent")).length;
  console.log(JSON.stringify({ before, asked: seen() > 0, agentLoop }));
`;

test("the model catalogue is loaded at the first question, and the agent loop not even then", async () => {
  const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "-e", SCRIPT]);
  expect(JSON.parse(stdout)).toEqual({ before: 0, asked: true, agentLoop: 0 });
});
