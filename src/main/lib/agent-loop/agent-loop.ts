// The agent-loop library. Only this file loads it, and only for the first run, since that takes almost a second. All
// others get types and the loaded library from here.
import { delimiter, dirname } from "node:path";
import type { Api, Model } from "@earendil-works/pi-ai";
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { rgPath } from "@vscode/ripgrep";
import { createMemoryCredentials } from "./memory-credentials.ts";

export type {
  AgentMessage,
  StreamFn,
} from "@earendil-works/pi-agent-core";
export type {
  Api,
  AssistantMessage,
  AssistantMessageEvent,
  AssistantMessageEventStream,
  Credential,
  CredentialStore,
  ImageContent,
  Message,
  Model,
  SimpleStreamOptions,
  TextContent,
  ToolResultMessage,
  TranscriptContext,
  UserMessage,
} from "@earendil-works/pi-ai";
export type {
  AgentSession,
  AgentSessionEvent,
  BashOperations,
  BashToolOptions,
  ExtensionFactory,
  ModelRuntime,
  ResourceDiagnostic,
  ResourceLoader,
  SessionEntry,
  SessionManager,
  Skill,
} from "@earendil-works/pi-coding-agent";

/** The library's type for a tool with any parameters and details. */
// biome-ignore lint/suspicious/noExplicitAny: the library's own type for tools of all kinds
export type LoopTool = ToolDefinition<any, any, any>;

/** The parts of the library that a run needs. */
export type AgentLoop = Pick<
  AgentLoopPackage,
  | "ModelRuntime"
  | "SettingsManager"
  | "SessionManager"
  | "DefaultResourceLoader"
  | "createAgentSession"
  | "createCodemodeExtension"
  | "createToolSearchExtension"
  | "createReadToolDefinition"
  | "createBashToolDefinition"
  | "createLocalBashOperations"
  | "createEditToolDefinition"
  | "createWriteToolDefinition"
  | "createGrepToolDefinition"
  | "createFindToolDefinition"
  | "createLsToolDefinition"
> &
  Pick<typeof import("@earendil-works/pi-agent-core"), "runToolCall"> &
  Pick<typeof import("@earendil-works/pi-ai"), "createAssistantMessageEventStream">;

type AgentLoopPackage = typeof import("@earendil-works/pi-coding-agent");
type EventStreams = typeof import("@earendil-works/pi-ai/utils/event-stream");

/** The same package in fewer files, which loads in two thirds of the time. */
const BUNDLED_BUILD = new URL("./bundle/index.js", import.meta.resolve("@earendil-works/pi-coding-agent")).href;

let loading: Promise<AgentLoop> | undefined;

/** Loads the library once. `agentDir` is the folder that it may use as its own. */
export function loadAgentLoop(agentDir: string): Promise<AgentLoop> {
  loading ??= load(agentDir);
  return loading;
}

async function load(agentDir: string): Promise<AgentLoop> {
  // Without these, the library would look for settings in the person's home folder, and download search programs.
  process.env.PI_CODING_AGENT_DIR = agentDir;
  process.env.PI_OFFLINE = "1";
  process.env.PATH = [dirname(rgPath), process.env.PATH].filter(Boolean).join(delimiter);
  const [sessions, streams]: [AgentLoopPackage, EventStreams] = await Promise.all([
    import(BUNDLED_BUILD),
    import("@earendil-works/pi-ai/utils/event-stream"),
  ]);
  return {
    ...sessions,
    createAssistantMessageEventStream: streams.createAssistantMessageEventStream,
    // Imported here, since only resumed runs need this package.
    runToolCall: async (...call) => (await import("@earendil-works/pi-agent-core")).runToolCall(...call),
  };
}

/** The library's model catalogue: what it knows of the models of each provider. */
export interface ModelCatalog {
  getBuiltinProviders(): string[];
  getBuiltinModels(provider: string): Model<Api>[];
}

let catalog: Promise<ModelCatalog> | undefined;

/**
 * Loaded when it is first needed. The library contains the catalogue; the core doesn't need the library, and loads the
 * catalogue alone.
 */
export function loadModelCatalog(): Promise<ModelCatalog> {
  if (!loading) return import("@earendil-works/pi-ai/providers/all") as Promise<ModelCatalog>;
  catalog ??= loading.then(readModelCatalog);
  return catalog;
}

async function readModelCatalog({ ModelRuntime }: AgentLoop): Promise<ModelCatalog> {
  const runtime = await ModelRuntime.create({
    credentials: createMemoryCredentials(),
    modelsPath: null,
    allowModelNetwork: false,
    refreshOnCreate: false,
  });
  return {
    // Keeps the catalogue's order, since the first entry that matches a model is used.
    getBuiltinProviders: () =>
      runtime
        .getProviders()
        .map(({ id }) => id)
        .sort(),
    getBuiltinModels: (provider) => [...runtime.getModels(provider)],
  };
}
