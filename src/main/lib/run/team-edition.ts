// The rules of the team edition for runs in the sessions of its agents and in its projects. The team edition passes in
// the two functions that ask its cloud. The personal edition has neither and starts no such run, but it may find such
// sessions and projects if both editions have used the same data folder.

import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import { projectLifecycleCapabilities } from "@velmora/shared/config/project-lifecycle.ts";
import { CREATE_ISSUE_TOOL } from "@velmora/shared/team/names.ts";
import type { PermissionDecision } from "@velmora/shared/types/agent-runtime.ts";
import type {
  AgentQueueMessageInput,
  AgentSendMessageInput,
  AgentSessionMeta,
} from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { isBound } from "../sessions/team-association.ts";
import { acceptedWorkspaceSkillNames } from "../workspaces/plugin-manifest.ts";

export interface TeamAgentRuntime {
  sessionId: string;
  channelId: string;
  modelId: string;
  workspaceId: string;
  permissionMode: VelmoraPermissionMode;
  systemPrompt: string;
  /** Remote skill to the slug of the local one. */
  skillMappings: Record<string, string>;
  /** Remote tool name to the local MCP server. */
  mcpMappings: Record<string, { localId: string; kind: string }>;
}

export interface TeamCloud {
  resolveRuntime?(sessionId: string): Promise<TeamAgentRuntime>;
  /** If absent, the stored status of the project is used. */
  resolveProjectStatus?(projectId: string): Promise<string>;
}

/** What the team edition prescribes for a run. Empty for ordinary runs. */
export interface RunBinding {
  /** The agent's role. */
  role?: TeamAgentRuntime;
  /** The only MCP servers of the workspace that the run may use. They are reserved for this run. */
  mcpServers?: { names: ReadonlySet<string>; holder: string };
  /** The run's mode, which doesn't change, even if a plan is approved. */
  permissionMode?: VelmoraPermissionMode;
  /** Undefined if the ordinary rules decide about the call. */
  judgeTool?(call: JudgedCall, workspaceSlug: string | undefined): PermissionDecision | undefined;
}

interface JudgedCall {
  name: string;
  input: Record<string, unknown>;
  isPlanMode: boolean;
}

export interface TeamEdition {
  /** Fails if the run may not begin. Returns undefined for ordinary sessions. */
  bindRun(
    input: AgentSendMessageInput,
    session: AgentSessionMeta | undefined,
    workspace: AgentWorkspace | undefined,
  ): Promise<{ input: AgentSendMessageInput; binding: RunBinding } | undefined>;
  /** Returns the message without the parts that may not join the session's run. */
  bindMessage(input: AgentQueueMessageInput, session: AgentSessionMeta | undefined): Promise<AgentQueueMessageInput>;
}

export function createTeamEdition(cloud: TeamCloud = {}): TeamEdition {
  return {
    async bindRun(input, session, workspace) {
      await assertProjectIsUnderWay(workspace, cloud);
      if (!isBound(session)) return undefined;
      const runtime = await resolveRuntime(session, cloud);
      return { input: withoutChoices(input, runtime), binding: bindingOf(runtime) };
    },
    async bindMessage(input, session) {
      if (!isBound(session)) return input;
      await resolveRuntime(session, cloud);
      const { mentionedSkills, mentionedMcpServers, mentionedSessionIds, mentionedAgentIds, ...plain } = input;
      return plain;
    },
  };
}

async function assertProjectIsUnderWay(
  workspace: AgentWorkspace | undefined,
  { resolveProjectStatus }: TeamCloud,
): Promise<void> {
  if (workspace?.sourceKind !== "project") return;
  let status = workspace.projectStatus;
  if (resolveProjectStatus) {
    try {
      status = workspace.projectId ? await resolveProjectStatus(workspace.projectId) : undefined;
    } catch (error) {
      const message = "无法确认项目的最新状态，本机 Harness 已停止执行。请恢复云端连接后重试。";
      throw new Error(message, { cause: error });
    }
  }
  if (status && projectLifecycleCapabilities(status)?.canMutateProjectWork) return;
  throw new Error(
    `项目当前为${status || "未知"}状态，本机 Harness 只能在进行中的项目工作区执行。你仍可查看本机文件，或在云 Agent 聊天中进行只读咨询。`,
  );
}

async function resolveRuntime({ id }: AgentSessionMeta, cloud: TeamCloud): Promise<TeamAgentRuntime> {
  if (!cloud.resolveRuntime) throw new Error("TEAM_AGENT_RUNTIME_RESOLVER_UNAVAILABLE");
  const runtime = await cloud.resolveRuntime(id);
  if (runtime.sessionId !== id) throw new Error("TEAM_AGENT_RUNTIME_SESSION_MISMATCH");
  return runtime;
}

/** Keeps only the text. Mentions, attachments and the sender's other choices are removed. */
function withoutChoices(input: AgentSendMessageInput, runtime: TeamAgentRuntime): AgentSendMessageInput {
  const { sessionId, userMessage, startedAt } = input;
  const { channelId, modelId, workspaceId, permissionMode } = runtime;
  return {
    sessionId,
    userMessage,
    channelId,
    modelId,
    workspaceId,
    permissionModeOverride: permissionMode,
    triggeredBy: "user",
    ...(startedAt !== undefined && { startedAt }),
  };
}

function bindingOf(runtime: TeamAgentRuntime): RunBinding {
  const custom = Object.values(runtime.mcpMappings).filter(({ kind }) => kind === "custom");
  return {
    role: runtime,
    mcpServers: {
      names: new Set(custom.map(({ localId }) => localId)),
      holder: `team agent ${runtime.sessionId}`,
    },
    permissionMode: runtime.permissionMode,
    judgeTool: (call, workspaceSlug) => judgeTool(runtime, call, workspaceSlug),
  };
}

// --- Tools -----------------------------------------------------------------------------------------------------------

const VELMORA_CLOUD_TOOL_NAMES: ReadonlySet<string> = new Set(
  [
    "list_projects",
    "list_tasks",
    "list_team_agents",
    "list_formal_tasks",
    "propose_create_task",
    "propose_update_task_status",
    "propose_create_formal_task",
    "propose_cancel_formal_task",
    "propose_invitation",
  ].map((name) => `mcp__velmora_cloud__${name}`),
);

const PROJECT_READERS: readonly string[] = [
  "mcp__velmora_cloud__get_project_progress",
  "mcp__velmora_cloud__read_accepted_task_results",
];

const PUBLISH_PLAN_TOOL = "mcp__velmora_cloud__publish_project_plan";

/** All tools of the team edition's cloud. */
export const TEAM_CLOUD_TOOLS: readonly string[] = [
  ...VELMORA_CLOUD_TOOL_NAMES,
  ...PROJECT_READERS,
  PUBLISH_PLAN_TOOL,
  CREATE_ISSUE_TOOL,
];

function judgeTool(
  runtime: TeamAgentRuntime,
  { name, input, isPlanMode }: JudgedCall,
  workspaceSlug: string | undefined,
): PermissionDecision | undefined {
  if (!isMapped(runtime, name, input, workspaceSlug)) {
    return { behavior: "deny", message: "该工具不在当前 Team Agent 已复核的显式能力映射中。" };
  }
  const isPublishing = name === PUBLISH_PLAN_TOOL;
  if (isPublishing && isPlanMode) return { behavior: "deny", message: "请先结束计划模式，再确认发布项目任务。" };
  return isPublishing || PROJECT_READERS.includes(name) ? { behavior: "allow", updatedInput: input } : undefined;
}

function isMapped(
  { skillMappings, mcpMappings }: TeamAgentRuntime,
  toolName: string,
  input: Record<string, unknown>,
  workspaceSlug: string | undefined,
): boolean {
  if (toolName === "Skill") {
    const wanted = String(input.skill ?? input.name ?? "");
    return Object.values(skillMappings).some((slug) =>
      acceptedWorkspaceSkillNames(workspaceSlug, slug).includes(wanted),
    );
  }
  if (!toolName.startsWith("mcp__") || VELMORA_CLOUD_TOOL_NAMES.has(toolName)) return true;
  return Object.entries(mcpMappings).some(([remote, { localId }]) => toolName === `mcp__${localId}__${remote}`);
}
