// Makes a query for the adapter out of a message and its session: working folder, tools, prompts, limits.

import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentMessageMentions, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { inferReasoningTransport, resolveReasoningProfile } from "@velmora/shared/utils/models/reasoning-profiles.ts";
import { normalizePathForCompare } from "@velmora/shared/utils/path-compare.ts";
import { resolvePiReasoningCapability } from "../../adapters/models/pi-model-defaults.ts";
import { resolvePiThinkingLevel } from "../../adapters/models/pi-thinking-level.ts";
import { isUnattended } from "../../approvals/tool-policies.ts";
import { getMainRepoRoot } from "../../files/git-roots.ts";
import { buildDynamicContext } from "../../prompts/dynamic-context.ts";
import { buildContextPrompt, type SessionHint } from "../../prompts/session-context.ts";
import { buildSystemPrompt } from "../../prompts/system-prompt.ts";
import type { AgentQuery } from "../../run/agent-adapter.ts";
import type { McpToolsUse, ProjectInstructions, RunServices } from "../../run/run-needs.ts";
import type { BuiltinTools } from "../../run/run-tool-context.ts";
import { resolveSessionSpecialist } from "../../sessions/session-specialist.ts";
import { getSettings } from "../../settings/settings-service.ts";
import { resolveAgentSkillPaths } from "../../skills/run-skills.ts";
import { getAgentSessionWorkspacePath, getAgentWorkspacePath, getSdkConfigDir } from "../../storage/config-paths.ts";
import { getBundledOfficePythonPath } from "../../storage/installation-paths.ts";
import { projectHolder, specialistHolder } from "../../tools/mcp-config.ts";
import { getProjectFilesPath } from "../../workspaces/workspace-index.ts";
import { getWorkspaceMcpConfig } from "../../workspaces/workspace-mcp.ts";
import type { OrchestratorNeeds, RunOrder } from "../run-stages/run-order.ts";
import { unlessStopped, untilPaused } from "../run-stages/run-stop.ts";
import {
  buildPiAdditionalDirectoriesPrompt,
  collectAttachedDirectories,
  collectAttachments,
} from "./attached-directories.ts";
import { confirmProjectPlan } from "./confirm-project-plan.ts";
import { buildMcpServers } from "./mcp-servers.ts";
import { buildMessageText, COMPACT_COMMAND, isCompactCommand } from "./message-text.ts";
import { buildSdkRuntimeEnv } from "./run-environment.ts";
import { tellOfUnavailableServer } from "./unavailable-server.ts";
import { buildUnheardMessagesPrompt } from "./unheard-messages.ts";

const DEFAULT_MODEL_ID = "claude-sonnet-5";

export interface AssembledQuery {
  query: AgentQuery;
  /** The message with everything in front of it but the history. */
  contextualMessage: string;
  hint: SessionHint;
  computerUseTools: ReadonlySet<string>;
}

export async function assembleQuery(order: RunOrder, needs: OrchestratorNeeds): Promise<AssembledQuery> {
  const { run, input, session, workspace, channel, apiKey, binding } = order;
  const { sessions, services } = needs;
  const { sessionId, stop } = run;
  const settings = getSettings();
  const modelId = input.modelId || DEFAULT_MODEL_ID;
  const specialist = resolveSessionSpecialist(session);
  console.log(`[Agent 编排] Resume 状态: sdkSessionId=${session.sdkSessionId ?? "无"}, sessionId=${sessionId}`);
  if (session.resumeAtMessageUuid) sessions.updateAgentSessionMeta(sessionId, { resumeAtMessageUuid: undefined });
  const memoryTurn = startMemoryTurn(order, services);

  const proxyUrl = await unlessStopped(stop, services.models.getEffectiveProxyUrl());
  const agentCwd = await unlessStopped(stop, resolveWorkingFolder(session, workspace, needs));
  const mcpConfig = workspace && getWorkspaceMcpConfig(workspace.slug);
  const directories = collectAttachedDirectories({ session, workspace, extraDirs: input.additionalDirectories });

  const specialistServers = specialist && services.hooks.specialists.getSpecialistMcpServers(specialist);
  const builtin = await unlessStopped(
    stop,
    services.tools.buildPiBuiltinTools({
      sessionId,
      channelId: channel.id,
      modelId,
      workspaceId: workspace?.id,
      workspaceSlug: workspace?.slug,
      agentCwd,
      allowedRoots: directories,
      permissionMode: run.permissionMode,
      triggeredBy: input.triggeredBy,
      builtinMcpOverrides: specialist ? undefined : mcpConfig?.builtinMcpOverrides,
      officialCloud: officialCloudAccess(order, needs),
      confirmProjectPlan: (summary, signal) => confirmProjectPlan(needs, sessionId, summary, signal),
    }),
  );
  const mcpTools = await unlessStopped(
    stop,
    untilPaused(
      order.pause,
      connectMcpServers(
        buildMcpServers(specialistServers ?? mcpConfig?.servers ?? {}, {
          cwd: workspace && getProjectFilesPath(workspace.slug),
          allowedNames: binding.mcpServers?.names,
        }),
        proxyUrl,
        services,
        {
          sessionId,
          owner: specialistServers
            ? specialistHolder(session.specialistId ?? "", workspace?.slug)
            : (binding.mcpServers?.holder ?? projectHolder(workspace?.slug ?? "")),
          onUnavailable: (server, reason) => tellOfUnavailableServer(needs, sessionId, server, reason),
        },
      ),
      [],
    ),
  );
  const computerUseTools = new Set(
    builtin.tools.map((tool) => tool.name).filter((name) => name.startsWith("Computer")),
  );

  const hint: SessionHint = { agentCwd };
  // A message that is tried again is in the agent's memory with all that it refers to, if it has reached the agent before.
  const isRemembered = input.retryOfErrorUuid && !order.message.uuid && remembersTranscript(session);
  const mentions: AgentMessageMentions = isRemembered ? {} : input;
  const message = buildMessageText(input.userMessage, mentions, {
    session,
    workspaceSlug: workspace?.slug,
    collaborationAvailable: builtin.collaborationAvailable,
    messageUuid: isCompactCommand(input.userMessage) ? undefined : order.message.uuid,
    sessions,
    delegation: services.hooks.delegation,
  });
  const context = buildDynamicContext({
    workspaceName: workspace?.name,
    workspaceSlug: workspace?.slug,
    agentCwd,
    specialistMcpServers: specialistServers,
    allowedMcpServerNames: binding.mcpServers && [...binding.mcpServers.names],
  });
  const contextualMessage = `${context}\n\n${message}`;
  const isCompactRequest = isCompactCommand(input.userMessage);

  const instructions = workspace && (await unlessStopped(stop, readInstructions(workspace, services)));
  const memory = await unlessStopped(stop, untilPaused(order.pause, memoryTurn, undefined));
  const place = { session, workspace };
  const attached = buildPiAdditionalDirectoriesPrompt(directories, collectAttachments(place), place).trim();

  const capability = await unlessStopped(
    stop,
    resolvePiReasoningCapability(channel.provider, modelId, channel.officialCloud),
  );
  const thinkingLevel = resolvePiThinkingLevel(settings, session, channel.provider, modelId, capability);
  // Of two tools with one name the agent would find neither. A server of the person's may be called "workflow" too.
  const taken = new Set(builtin.tools.map(({ name }) => name));
  const customTools = [
    ...builtin.tools,
    ...mcpTools.filter(({ name }) => !taken.has(name)),
    ...(memory?.tools ?? []),
    ...(order.extraTools ?? []),
  ];
  const piAgentDir = getSdkConfigDir();

  const query: AgentQuery = {
    agentRuntime: "pi",
    sessionId,
    prompt: isCompactRequest
      ? COMPACT_COMMAND
      : remembersTranscript(session)
        ? buildUnheardMessagesPrompt(sessions, sessionId, contextualMessage)
        : buildContextPrompt(sessions, sessionId, contextualMessage, hint, channel.officialCloud?.contextWindow),
    initialUserMessageUuid: order.message.uuid,
    ...(input.resumePending && {
      durableResume: true,
      persistedMessageUuids: uuidsOf(sessions.messagesSince(sessionId, input.userMessageUuid)),
      ...(input.userMessage.trim() && { resumeInstruction: input.userMessage }),
    }),
    ...(isCompactRequest && { compactRequest: true }),

    model: modelId,
    provider: channel.provider,
    channelId: channel.id,
    channelName: channel.name,
    baseUrl: channel.baseUrl,
    apiKey,
    officialModelLimits: channel.officialCloud,
    thinkingLevel,
    ...(takesOpenAIThinking(channel, modelId) && { openAIThinkingLevel: thinkingLevel }),

    proxyUrl,
    runtimeEnv: buildRuntimeEnv(order, proxyUrl, services),
    cwd: agentCwd,
    ...(directories.length > 0 && { additionalDirectories: directories }),
    systemPrompt: buildRunSystemPrompt(order, { agentCwd, modelId, builtin, computerUseTools, instructions }),
    systemPromptSections: { ...(memory && { memory: memory.prompt }), ...(attached && { directories: attached }) },
    ...(instructions && {
      projectInstructionScope: { projectRoot: instructions.projectRoot, initialSources: instructions.sources },
    }),
    ...(instructions?.sources.length && {
      projectInstructionFiles: instructions.sources.map(({ path, content }) => ({ path, content })),
    }),
    piAgentDir,
    piSessionDir: join(piAgentDir, "sessions"),
    resumeSessionId: session.sdkSessionId,
    ...(workspace && {
      additionalSkillPaths: resolveAgentSkillPaths(workspace.slug, specialist),
    }),
    ...(mentions.mentionedSkills?.length && { skillMentions: mentions.mentionedSkills }),

    ...((settings.agentMaxTurns ?? 0) > 0 && { maxTurns: settings.agentMaxTurns }),
    ...((settings.agentMaxBudgetUsd ?? 0) > 0 && { maxBudgetUsd: settings.agentMaxBudgetUsd }),
    permissionMode: run.permissionMode,
    retryRunStartedAt: run.startedAt,
    ...(customTools.length > 0 && { customTools }),
    ...(channel.officialCloud?.payer === "personal" && { freshOfficialApiKey: () => order.credential.renew() }),
  };
  return { query, contextualMessage, hint, computerUseTools };
}

/** The agent loop's memory may hold nothing of it, as when the first message since a move to another project was edited. */
function remembersTranscript({ sdkSessionId, piEntryBindings = {} }: AgentSessionMeta): boolean {
  return sdkSessionId !== undefined && Object.keys(piEntryBindings).length > 0;
}

/** Where a session's plans lie; it has none outside every workspace. Undefined also when the folder can't be made. */
export function ensurePlanFolder(workspace: AgentWorkspace | undefined, sessionId: string): string | undefined {
  if (!workspace) return undefined;
  const folder = join(getAgentSessionWorkspacePath(workspace.slug, sessionId), ".context", "plan");
  try {
    mkdirSync(folder, { recursive: true });
    return folder;
  } catch (error) {
    console.error(`[Agent 编排] 创建计划目录失败: ${folder}`, error);
    return undefined;
  }
}

async function resolveWorkingFolder(
  session: AgentSessionMeta,
  workspace: AgentWorkspace | undefined,
  { sessions }: OrchestratorNeeds,
): Promise<string> {
  if (!workspace) return homedir();
  let worktree = session.activeWorktree;
  if (worktree) {
    const path = sessions.getActiveWorktreePath(session);
    const root = path && (await getMainRepoRoot(path));
    if (!root || normalizePathForCompare(root) !== normalizePathForCompare(worktree.mainRepoRoot)) {
      console.warn(`[Agent 编排] 活动 worktree 已失效，回退默认 cwd: ${worktree.path}`);
      sessions.updateAgentSessionMeta(session.id, { activeWorktree: undefined });
      worktree = undefined;
    }
  }
  return sessions.resolveAgentCwd(workspace, session.id, session.agentCwdMode, worktree) ?? homedir();
}

function officialCloudAccess(
  { channel, apiKey, run }: RunOrder,
  { services, authorizeOfficialModel }: OrchestratorNeeds,
) {
  if (!channel.officialCloud) return undefined;
  const authorize = () => authorizeOfficialModel(channel.id, run.sessionId);
  const release = services.models.releaseChannelRuntimeApiKey;
  return {
    apiKey,
    baseUrl: channel.baseUrl,
    ...(channel.officialCloud.payer === "personal" && { workCredential: { authorize, release } }),
  };
}

/** Begun early and awaited late. Only the message's own text may allow changes, never what the run puts around it. */
async function startMemoryTurn({ run, input, message }: RunOrder, { hooks }: RunServices) {
  const messageId = input.userMessageUuid ?? message.uuid ?? crypto.randomUUID();
  const interactive = !isUnattended(input.triggeredBy) && !input.resumePending;
  try {
    return await hooks.personalMemoryTurn(run.sessionId, messageId, message.text, interactive);
  } catch (error) {
    console.error("[Agent 编排] 个人记忆不可用，已跳过", error);
    return undefined;
  }
}

/** A run goes on without the user's servers when they can't be reached. */
async function connectMcpServers(
  servers: ReturnType<typeof buildMcpServers>,
  proxyUrl: string | undefined,
  { tools }: RunServices,
  use: McpToolsUse,
): Promise<CustomToolDefinition[]> {
  try {
    return await tools.buildPiMcpTools(servers, proxyUrl, use);
  } catch (error) {
    console.error("[Agent 编排] Pi MCP 工具桥接失败，已跳过用户 MCP", error);
    return [];
  }
}

async function readInstructions(
  workspace: AgentWorkspace,
  { inputs }: RunServices,
): Promise<ProjectInstructions | undefined> {
  try {
    const instructions = await inputs.resolveProjectInstructions(getProjectFilesPath(workspace.slug));
    for (const { path, message } of instructions.diagnostics) console.warn(`[项目指令] ${path}: ${message}`);
    return instructions;
  } catch (error) {
    console.error("[项目指令] 解析失败，已跳过本轮项目指令注入:", error);
    return undefined;
  }
}

interface PromptFacts {
  agentCwd: string;
  modelId: string;
  builtin: BuiltinTools;
  computerUseTools: ReadonlySet<string>;
  instructions: ProjectInstructions | undefined;
}

function buildRunSystemPrompt(order: RunOrder, facts: PromptFacts): string {
  const { run, input, session, workspace, binding } = order;
  const { builtin, instructions } = facts;
  const { projectId: id, projectName: name, projectStatus: status, projectTarget: target } = workspace ?? {};
  const prompt = buildSystemPrompt({
    sessionId: run.sessionId,
    bundledOfficePythonPath: getBundledOfficePythonPath(),
    workspaceName: workspace?.name,
    workspaceSlug: workspace?.slug,
    externalWorkspacePath: workspace?.externalPath,
    projectContext: id && name ? { id, name, status, target } : undefined,
    agentCwd: facts.agentCwd,
    permissionMode: run.permissionMode,
    collaborationAvailable: builtin.collaborationAvailable,
    workflowAvailable: builtin.workflowAvailable,
    makesAutomations:
      !isUnattended(input.triggeredBy) &&
      builtin.tools.some(({ name }) => name === "mcp__automation__create_automation"),
    computerUseEnabled: facts.computerUseTools.size > 0 && !isUnattended(input.triggeredBy),
    currentModelId: facts.modelId,
    specialist: resolveSessionSpecialist(session),
    teamAgent: binding.role,
    legacyProjectInstructions: instructions?.sources,
  });
  if (!input.automationContext) return prompt;
  return `${prompt}\n\n## 定时任务执行上下文\n\n${input.automationContext}`;
}

function buildRuntimeEnv(
  { channel, apiKey, workspace }: RunOrder,
  proxyUrl: string | undefined,
  services: RunServices,
): AgentQuery["runtimeEnv"] {
  const { provider, baseUrl } = channel;
  const environment = buildSdkRuntimeEnv({ apiKey, provider, baseUrl, proxyUrl }, services);
  if (!workspace) return environment;
  const { servers } = getWorkspaceMcpConfig(workspace.slug);
  return {
    ...environment,
    env: {
      ...environment.env,
      VELMORA_WORKSPACE_DIR: getAgentWorkspacePath(workspace.slug),
      VELMORA_WORKSPACE_SLUG: workspace.slug,
      VELMORA_NOWLEDGE_MEM_ENABLED: servers["nowledge-mem"]?.enabled ? "1" : "0",
    },
  };
}

function takesOpenAIThinking({ provider }: ModelChannel, modelId: string): boolean {
  if (!["openai-responses", "openai", "custom"].includes(provider)) return false;
  const profile = resolveReasoningProfile(modelId, inferReasoningTransport(provider));
  return profile?.id.startsWith("openai-reasoning-") ?? false;
}

function uuidsOf(messages: readonly SDKMessage[]): string[] {
  return messages.flatMap(({ uuid }) => uuid ?? []);
}
