// Warms up a process that waits for its query: a prompt goes the whole way to the model request, which is cancelled
// before it is sent. Much of the agent loop's code is only loaded and compiled on that way.
import { tmpdir } from "node:os";
import type { AgentLoop } from "../agent-loop/agent-loop.ts";
import { createPlainSession } from "../agent-loop/plain-session.ts";
import { buildModel } from "./models/pi-model-registry.ts";
import { buildBuiltinToolDefinitions } from "./tools/builtin-tools.ts";
import { buildVelmoraProductToolDefinitions } from "./tools/product-tools.ts";

/** One provider for each protocol. */
const PROVIDERS = ["anthropic", "openai", "openai-responses"];

/** Writes no file. Stops after the current protocol if the process is needed for a real query. */
export async function rehearse(loop: AgentLoop, agentDir: string, isNeeded: () => boolean): Promise<void> {
  for (const provider of PROVIDERS) if (isNeeded()) await askNobody(loop, agentDir, provider);
}

async function askNobody(loop: AgentLoop, agentDir: string, provider: string): Promise<void> {
  const cwd = tmpdir();
  const channel = { sessionId: "rehearsal", provider, model: "none", baseUrl: "http://127.0.0.1", apiKey: "none" };
  const { modelRuntime, model } = await buildModel(loop, channel);
  const settingsManager = loop.SettingsManager.inMemory({ retry: { enabled: false }, cacheWarming: "off" });
  const { session } = await createPlainSession(loop, {
    cwd,
    agentDir,
    settingsManager,
    modelRuntime,
    sessionManager: loop.SessionManager.inMemory(cwd),
    model,
    customTools: [...buildBuiltinToolDefinitions(loop, cwd), ...buildVelmoraProductToolDefinitions()],
    resources: {
      extensionFactories: [
        loop.createCodemodeExtension({ mode: "on", models: false }),
        loop.createToolSearchExtension(),
      ],
    },
  });
  session.setActiveToolsByName([...session.getActiveToolNames(), "codemode", "tool_search"]);
  const { streamFunction } = session.agent;
  session.agent.streamFunction = (asked, context, options) => {
    const giveUp = new AbortController();
    return streamFunction(asked, context, { ...options, signal: giveUp.signal, onPayload: () => giveUp.abort() });
  };
  await session.prompt("rehearsal", { source: "rpc", expandPromptTemplates: false });
  session.dispose();
}
