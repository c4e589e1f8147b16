// The agent loop alone, for comparison: the same tools, extensions and session file as a run of ours, and nothing around
// them. Started as a process by the measurement; its one argument is JSON.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { buildModel } from "../../../src/main/lib/adapters/models/pi-model-registry.ts";
import { buildBuiltinToolDefinitions } from "../../../src/main/lib/adapters/tools/builtin-tools.ts";
import { buildVelmoraProductToolDefinitions } from "../../../src/main/lib/adapters/tools/product-tools.ts";
import { loadAgentLoop } from "../../../src/main/lib/agent-loop/agent-loop.ts";

const { folder, url } = JSON.parse(process.argv[2]!) as { folder: string; url: string };
const agentDir = join(folder, "agent");
const cwd = join(folder, "work");
const sessionDir = join(agentDir, "sessions");
mkdirSync(sessionDir, { recursive: true });

const loop = await loadAgentLoop(agentDir);
const input = { sessionId: "s", provider: "openai", model: "scripted", baseUrl: url, apiKey: "k" };
const { modelRuntime, model } = await buildModel(loop, input);
const settingsManager = loop.SettingsManager.inMemory({ cacheWarming: "off" });
const resourceLoader = new loop.DefaultResourceLoader({
  cwd,
  agentDir,
  settingsManager,
  noContextFiles: true,
  noExtensions: true,
  noSkills: true,
  noPromptTemplates: true,
  noThemes: true,
  systemPromptOverride: () => "You are a careful assistant.",
  extensionFactories: [loop.createCodemodeExtension({ mode: "on" }), loop.createToolSearchExtension()],
});
await resourceLoader.reload();
const { session } = await loop.createAgentSession({
  cwd,
  agentDir,
  modelRuntime,
  settingsManager,
  resourceLoader,
  sessionManager: loop.SessionManager.create(cwd, sessionDir),
  model,
  thinkingLevel: "off",
  noTools: "builtin",
  customTools: [...buildBuiltinToolDefinitions(loop, cwd), ...buildVelmoraProductToolDefinitions()],
});
await session.bindExtensions({});
session.setActiveToolsByName([...new Set([...session.getActiveToolNames(), "codemode", "tool_search"])]);
await session.prompt("go", { source: "rpc", expandPromptTemplates: false });
process.send?.("done", () => process.exit());
