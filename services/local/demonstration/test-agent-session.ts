// An agent-loop session as the program's runs make it, with the real file and shell tools, for tests of what a person
// sees of a model.
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import * as loop from "@earendil-works/pi-coding-agent";
import { onTestFinished } from "vitest";
import { createPlainSession } from "../../../src/main/lib/agent-loop/plain-session.ts";

export interface AgentSessionOptions {
  /** All that stands before "/messages". */
  baseUrl: string;
  model: string;
  apiKey(): string | Promise<string>;
  systemPrompt?: string;
  // biome-ignore lint/suspicious/noExplicitAny: tools of any parameters
  tools?: loop.ToolDefinition<any, any, any>[];
  retryDelayMs?: number;
}

export interface TestAgentSession {
  folder: string;
  session: loop.AgentSession;
  /** Sends a message, waits for the end of the run and gives the last answer's text. */
  say(text: string): Promise<string>;
  /** The names of the tools that ran since the last `say`. */
  used: string[];
}

export async function openAgentSession(options: AgentSessionOptions): Promise<TestAgentSession> {
  const root = mkdtempSync(join(tmpdir(), "velmora-agent-"));
  const folder = join(root, "work");
  for (const name of ["work", "agent", "sessions"]) mkdirSync(join(root, name));

  const credentials = new Map<string, never>();
  const runtime = await loop.ModelRuntime.create({
    credentials: {
      read: async (id) => credentials.get(id),
      list: async () => [],
      modify: async () => undefined,
      delete: async () => {},
    },
    modelsPath: null,
    allowModelNetwork: false,
    refreshOnCreate: false,
  });
  const api = "anthropic-messages";
  // This client appends "/v1/messages" itself.
  const baseUrl = options.baseUrl.replace(/\/v1$/, "");
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  const limits = { contextWindow: 128_000, maxTokens: 16_000 };
  const model = {
    id: options.model,
    name: options.model,
    api,
    baseUrl,
    reasoning: false,
    input: ["text"],
    cost,
    ...limits,
  };
  runtime.registerProvider("test", { name: "test", apiKey: "unused", api, baseUrl, models: [model as never] });
  const getAuth = runtime.getAuth.bind(runtime);
  // A fresh credential for every request, as runs do.
  runtime.getAuth = (async (...args: Parameters<typeof getAuth>) => {
    const found = await getAuth(...args);
    return found && { ...found, auth: { ...found.auth, apiKey: await options.apiKey() } };
  }) as typeof getAuth;

  const settingsManager = loop.SettingsManager.inMemory({
    retry: { enabled: true, maxRetries: 14, baseDelayMs: options.retryDelayMs ?? 20 },
  });
  const make = [
    loop.createReadToolDefinition,
    loop.createBashToolDefinition,
    loop.createWriteToolDefinition,
    loop.createLsToolDefinition,
  ];
  const { session } = await createPlainSession(loop, {
    cwd: folder,
    agentDir: join(root, "agent"),
    settingsManager,
    modelRuntime: runtime,
    sessionManager: loop.SessionManager.create(folder, join(root, "sessions")),
    model: runtime.getModel("test", options.model)!,
    thinkingLevel: "off",
    customTools: [...make.map((definition) => definition(folder)), ...(options.tools ?? [])] as loop.ToolDefinition[],
    resources: { systemPromptOverride: () => options.systemPrompt ?? "You are the agent." },
  });
  onTestFinished(() => {
    session.dispose();
    rmSync(root, { recursive: true, force: true });
  });

  const opened: TestAgentSession = {
    folder,
    session,
    used: [],
    async say(text) {
      opened.used = [];
      await session.prompt(text, { source: "rpc", expandPromptTemplates: false });
      const last = session.messages.findLast((message) => message.role === "assistant");
      if (last?.errorMessage) throw new Error(last.errorMessage);
      return last?.content.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("") ?? "";
    },
  };
  session.subscribe((event) => {
    if (event.type === "tool_execution_start") opened.used.push(event.toolName);
  });
  return opened;
}
