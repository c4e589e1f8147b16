// Runs queries of the agent with a scripted model, the real adapter and real files, all within one folder. Used by
// tests and by `npm run try-run`.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { type ModelServer, type ScriptedStep, startModelServer } from "../../services/local/models/model-server.ts";
import { scriptedLimits } from "../../services/local/test-control.ts";
import type { Utility } from "../../src/host/host.ts";
import { utility } from "../../src/host/utility/utility.ts";
import { PiAgentAdapter } from "../../src/main/lib/adapters/pi-agent-adapter.ts";
import { PiUtilityAdapter } from "../../src/main/lib/adapters/pi-utility-adapter.ts";
import type { AgentAdapter, AgentQuery } from "../../src/main/lib/run/agent-adapter.ts";
import { configureVelmoraDataPaths } from "../../src/main/lib/storage/config-paths.ts";
import { dataPathsBelow } from "../../src/main/lib/storage/data-paths.ts";

export interface Workbench {
  /** The agent's working folder. */
  cwd: string;
  piSessionDir: string;
  model: ModelServer;
  adapter: AgentAdapter;
  /** Creates a query that allows every tool call. `changes` overrides its members. */
  query(prompt: string, changes?: Partial<AgentQuery>): AgentQuery;
  close(): Promise<void>;
}

export interface WorkbenchOptions {
  folder: string;
  steps: readonly ScriptedStep[];
  /** Runs the agent without its own process. */
  inProcess?: boolean;
}

/**
 * The agent process would print its log directly, so it is hidden. The test runner only shows the logs of failed tests.
 */
const quietUtility: Utility = {
  ...utility,
  fork: (entry, options) => utility.fork(entry, { ...options, isSilent: true }),
};

export async function openWorkbench({ folder, steps, inProcess }: WorkbenchOptions): Promise<Workbench> {
  const cwd = join(folder, "work");
  mkdirSync(cwd, { recursive: true });
  const data = join(folder, "data");
  configureVelmoraDataPaths(dataPathsBelow(data));
  process.env.VELMORA_PERSONAL_RUNTIME_ROOT = data;

  const model = await startModelServer(steps);
  const adapter = inProcess ? new PiAgentAdapter() : new PiUtilityAdapter(quietUtility);
  const piAgentDir = join(data, "sdk-config");
  const piSessionDir = join(piAgentDir, "sessions");
  return {
    cwd,
    piSessionDir,
    model,
    adapter,
    query: (prompt, { officialModelLimits, ...changes } = {}) => ({
      sessionId: "session-1",
      prompt,
      provider: "openai",
      channelName: "Scripted model",
      model: "scripted",
      baseUrl: model.url,
      apiKey: "test-key",
      cwd,
      piAgentDir,
      piSessionDir,
      systemPrompt: "You are a careful assistant.",
      canUseTool: async () => ({ behavior: "allow" }),
      officialModelLimits: { ...scriptedLimits(changes.provider, changes.model), ...officialModelLimits },
      ...changes,
    }),
    async close() {
      await adapter.suspendAll();
      adapter.dispose();
      await model.close();
    },
  };
}
