// All agent services on a data root of their own, with one workspace, one model channel and a scripted adapter.

import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSendMessageInput } from "@velmora/shared/types/agent-session.ts";
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { scriptedDialect } from "../../../../services/local/test-control.ts";
import { createFakeHost } from "../../../host/fake/fake-host.ts";
import type { AgentAdapter } from "../run/agent-adapter.ts";
import type { RunServices } from "../run/run-needs.ts";
import { createTeamEdition, type TeamCloud } from "../run/team-edition.ts";
import { createQuietHooks } from "../run/test-run-hooks.ts";
import { configureVelmoraDataPaths } from "../storage/config-paths.ts";
import { dataPathsBelow } from "../storage/data-paths.ts";
import { setInstallationFacts } from "../storage/installation-paths.ts";
import { useTestDataRoot as installTestDataRoot } from "../storage/test-data-root.ts";
import { writeWorkspaces } from "../workspaces/workspace-index.ts";
import { createScriptedAdapter, type Script, type ScriptedAdapter } from "./test-scripted-adapter.ts";
import { connectAgentServices } from "./wiring.ts";

export const CHANNEL: ModelChannel = {
  id: "c1",
  name: "Test",
  provider: "openai",
  baseUrl: "http://127.0.0.1:9",
  apiKey: "placeholder",
  models: [{ id: "m1", name: "M1", enabled: true }],
  enabled: true,
  createdAt: 1,
  updatedAt: 1,
  officialCloud: {
    ownerId: "1",
    keyId: "k",
    payer: "personal",
    contextWindow: 200_000,
    maxTokens: 8000,
    reasoning: true,
    dialect: scriptedDialect("openai"),
  },
};

export const WORKSPACE: AgentWorkspace = { id: "w1", name: "网站", slug: "site", createdAt: 1, updatedAt: 1 };

export interface TestWorldOptions<Adapter> {
  /** A scripted adapter if absent. */
  adapter?: Adapter;
  scripts?: Script[];
  /** The data folder of an earlier world, to play a restart. */
  root?: string;
  host?: ReturnType<typeof createFakeHost>;
  /** The address of a model server, for tests with a real adapter. */
  modelUrl?: string;
  teamCloud?: TeamCloud;
}

export function openTestWorld<Adapter extends AgentAdapter = ScriptedAdapter>(options: TestWorldOptions<Adapter> = {}) {
  const { root, remove } = options.root ? reopen(options.root) : installTestDataRoot();
  const resourcesFolder = join(root, "resources");
  mkdirSync(resourcesFolder, { recursive: true });
  setInstallationFacts({ packaged: false, homeFolder: root, resourcesFolder });
  writeWorkspaces([WORKSPACE]);

  const credentials = { issued: [] as string[], released: [] as string[] };
  const usage: { type: string; data: unknown }[] = [];
  const channel = { ...CHANNEL, baseUrl: options.modelUrl ?? CHANNEL.baseUrl };
  const services: RunServices = {
    models: {
      listModelChannels: () => [channel],
      getModelChannel: (id) => (id === channel.id ? channel : undefined),
      async authorizeOfficialModel() {
        const credential = `vlm_secret-${credentials.issued.length + 1}`;
        credentials.issued.push(credential);
        return credential;
      },
      releaseModelChannelKey: async (credential) => void credentials.released.push(credential),
      requestTitle: async () => "一个标题",
      getEffectiveProxyUrl: async () => undefined,
    },
    tools: {
      buildPiBuiltinTools: () => ({
        tools: [],
        collaborationAvailable: false,
        workflowAvailable: false,
      }),
      buildPiMcpTools: async () => [],
    },
    inputs: {
      buildAgentRuntimeEnv: () => ({ env: {} }),
      resolveProjectInstructions: (projectRoot) => ({ projectRoot, sources: [], diagnostics: [] }),
      getWindowsShells: () => undefined,
    },
    recordUsage: (type, data) => void usage.push({ type, data }),
    hooks: { ...createQuietHooks(), teams: createTeamEdition(options.teamCloud) },
  };

  const host = options.host ?? createFakeHost();
  const adapter = options.adapter ?? (createScriptedAdapter(...(options.scripts ?? [])) as unknown as Adapter);
  const connected = connectAgentServices({
    adapter,
    secrets: host.secrets,
    listWindows: () => host.windows.all(),
    services,
  });
  const { agent, sessions, events } = connected;
  const seen: { sessionId: string; event: VelmoraEvent }[] = [];
  events.on((sessionId, payload) => {
    if (payload.kind === "velmora_event") seen.push({ sessionId, event: payload.event });
  });

  const page = host.windows.first().page;
  const newSession = (fields: Parameters<typeof sessions.createAgentSession>[0] = {}) =>
    sessions.createAgentSession({ channelId: channel.id, modelId: "m1", ...fields }).id;
  const message = (sessionId: string, text: string, fields: Partial<AgentSendMessageInput> = {}) => ({
    sessionId,
    userMessage: text,
    channelId: channel.id,
    modelId: "m1",
    ...fields,
  });

  return {
    ...connected,
    root,
    host,
    page,
    adapter,
    services,
    channel,
    credentials,
    usage,
    seen,
    newSession,
    message,
    send: (sessionId: string, text: string, fields?: Partial<AgentSendMessageInput>) =>
      agent.runAgent(message(sessionId, text, fields), page),
    /** The transcript as "type: text" lines. */
    transcript: (sessionId: string) => sessions.getAgentSessionSDKMessages(sessionId).map(describeMessage),
    [Symbol.dispose]: remove,
  };
}

/** Uses the data of an earlier world. Only that one deletes it. */
function reopen(root: string) {
  configureVelmoraDataPaths(dataPathsBelow(root));
  return { root, remove: () => {} };
}

export type TestWorld = ReturnType<typeof openTestWorld<ScriptedAdapter>>;

export function describeMessage(message: SDKMessage): string {
  if (message.type === "result") return `result: ${message.subtype}`;
  if (message.type !== "user" && message.type !== "assistant") return message.type;
  const { content } = message.message;
  const text =
    typeof content === "string"
      ? content
      : content.map((block) => (block.type === "text" ? block.text : block.type)).join("");
  const error = message.type === "assistant" && message.error ? "error" : message.type;
  return `${error}: ${text}`;
}

/** Waits until the condition is true, however long that takes within the test's time limit. */
export async function until(holds: () => boolean, what = "the condition"): Promise<void> {
  const deadline = Date.now() + 30_000;
  while (!holds()) {
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${what}`);
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}
