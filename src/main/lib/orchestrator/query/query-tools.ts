// The tools that the core gives a run: its own, and those of the person's MCP servers.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { McpPatience } from "../../run/run-needs.ts";
import type { BuiltinTools, OfficialCloudAccess } from "../../run/run-tool-context.ts";
import type { OrchestratorNeeds, RunOrder } from "../run-stages/order.ts";
import { unlessStopped, untilPaused } from "../run-stages/stop.ts";
import { confirmProjectPlan } from "./confirm-project-plan.ts";
import { confirmUpload } from "./confirm-upload.ts";
import { tellOfMissingServers } from "./missing-servers.ts";
import type { QueryFacts } from "./query-facts.ts";
import { mentionsOf } from "./query-prompts.ts";
import { launchSessionServers } from "./session-servers.ts";

export interface QueryTools {
  builtin: BuiltinTools;
  /** The built-in tools and those of MCP servers. */
  all: CustomToolDefinition[];
  /** The person's servers without which the run begins. */
  missingServers: readonly string[];
}

export async function collectTools(order: RunOrder, facts: QueryFacts, needs: OrchestratorNeeds): Promise<QueryTools> {
  const { stop } = order.run;
  const builtin = await unlessStopped(stop, buildOwnTools(order, facts, needs));
  const missingServers: string[] = [];
  const connecting = connectServers(order, facts, needs, missingServers);
  const connected = await unlessStopped(stop, untilPaused(order.pause, connecting, []));
  const names = builtin.tools.map(({ name }) => name);
  return {
    builtin,
    // Leaves out tools of MCP servers that are named like a built-in one: if two tools have the same name, the agent
    // loop finds neither.
    all: [...builtin.tools, ...connected.filter(({ name }) => !names.includes(name))],
    missingServers,
  };
}

function buildOwnTools(
  order: RunOrder,
  { modelId, cwd, directories, specialist, mcpConfig }: QueryFacts,
  needs: OrchestratorNeeds,
): Promise<BuiltinTools> | BuiltinTools {
  const { run, input, workspace, channel } = order;
  const { sessionId, permissionMode } = run;
  return needs.services.tools.buildPiBuiltinTools({
    sessionId,
    channelId: channel.id,
    modelId,
    workspaceId: workspace?.id,
    workspaceSlug: workspace?.slug,
    agentCwd: cwd,
    allowedRoots: directories,
    permissionMode,
    triggeredBy: input.triggeredBy,
    builtinMcpOverrides: specialist ? undefined : mcpConfig?.builtinMcpOverrides,
    officialCloud: officialCloudAccess(order, needs),
    confirmProjectPlan: (summary, signal) => confirmProjectPlan(needs, sessionId, summary, signal),
    confirmUpload: (question, signal) => confirmUpload(needs, sessionId, question, signal),
  });
}

function officialCloudAccess(
  { channel, apiKey, run }: RunOrder,
  { services, authorizeOfficialModel }: OrchestratorNeeds,
): OfficialCloudAccess | undefined {
  if (!channel.officialCloud) return undefined;
  const authorize = () => authorizeOfficialModel(channel.id, run.sessionId);
  const release = services.models.releaseModelChannelKey;
  return {
    apiKey,
    baseUrl: channel.baseUrl,
    ...(channel.officialCloud.payer === "personal" && { workCredential: { authorize, release } }),
  };
}

/** A run goes on without those of the person's servers that aren't ready. Their names are added to `missingServers`. */
async function connectServers(
  order: RunOrder,
  { proxyUrl, specialistServers, mcpConfig }: QueryFacts,
  needs: OrchestratorNeeds,
  missingServers: string[],
): Promise<CustomToolDefinition[]> {
  const { run, session, workspace, binding } = order;
  const entries = { specialist: specialistServers, workspace: mcpConfig?.servers };
  const { servers, owner } = launchSessionServers(session, workspace, entries, binding);
  const count = Object.keys(servers).length;
  if (count > 0) {
    console.log(`[Agent 编排] 已加载 ${count} 个 MCP 服务器`);
    // The agent's process can start while the servers do.
    needs.adapter.prepare?.();
  }
  try {
    return await needs.services.tools.buildPiMcpTools(servers, proxyUrl, {
      sessionId: run.sessionId,
      owner,
      patienceFor: (server) => patienceFor(server, order),
      onMissing(missing) {
        missingServers.push(...missing.map(({ server }) => server));
        tellOfMissingServers(needs, run.sessionId, missing);
      },
    });
  } catch (error) {
    console.error("[Agent 编排] Pi MCP 工具桥接失败，已跳过用户 MCP", error);
    return [];
  }
}

function patienceFor(server: string, order: RunOrder): McpPatience {
  const { triggeredBy, resumePending } = order.input;
  if (triggeredBy === "automation" || mentionsOf(order).mentionedMcpServers?.includes(server)) return "afresh";
  return triggeredBy === "delegation" || resumePending ? "long" : "brief";
}
