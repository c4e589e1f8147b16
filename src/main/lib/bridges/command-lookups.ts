// What slash commands look up, the same for all platforms. Each platform words its answers itself.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { BridgeChatBinding } from "@velmora/shared/types/chat-bridges.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { holdsAllWords } from "@velmora/shared/utils/search-words.ts";
import { withoutEarlierRuns } from "@velmora/shared/utils/task-runs.ts";
import { getModelChannel, listModelChannels } from "../models/model-channels.ts";
import { isUnusedSession } from "../sessions/session-index.ts";
import { listSkillsOf } from "../skills/library-choice.ts";
import { awayDisks } from "../storage/away-disks.ts";
import { resolveAgentSessionWorkspacePath } from "../storage/config-paths.ts";
import {
  getAgentWorkspace,
  listAgentWorkspacesByUpdatedAt,
  resolveWorkspaceFilesPath,
} from "../workspaces/workspace-index.ts";
import { getWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import type { BridgeNeeds } from "./bridge-needs.ts";
import { buildFileTree, type FileTreeOptions } from "./file-tree.ts";

const SHORT_FORMS = {
  help: "h",
  new: "n",
  list: "ls",
  stop: "s",
  switch: "sw",
  workspace: "ws",
  now: "now",
  model: "m",
} as const;

export type CommandName = keyof typeof SHORT_FORMS;

/** Refusals that have the same words on all platforms. */
export const COMMAND_TEXTS = {
  unknown: (word: string) => `未知命令: ${word}。输入 /help 查看帮助。`,
  switchUsage: "用法: /switch <序号或标题中的字>（先用 /list 查看）",
  noSuchSession: "没有找到这项工作。使用 /list 查看可用的工作。",
  notBound: "当前没有绑定的工作。",
};

const SESSIONS_PER_GROUP = 5;

export function isCommand(text: string): boolean {
  return text.trimStart().startsWith("/");
}

export function parseCommand(text: string): { word: string; name: CommandName | undefined; argument: string } {
  const [word = "", ...rest] = text.trim().split(/\s+/);
  const typed = word.slice(1).toLowerCase();
  const name = (Object.keys(SHORT_FORMS) as CommandName[]).find((each) =>
    [each, SHORT_FORMS[each]].includes(typed as never),
  );
  return { word, name, argument: rest.join(" ") };
}

/** Lists are numbered from 1. */
function byNumber<Item>(items: readonly Item[], text: string): Item | undefined {
  const number = Number(text);
  return Number.isInteger(number) && number >= 1 ? items[number - 1] : undefined;
}

/** One line of a list that a chat chooses from. */
export interface Choice {
  index: number;
  name: string;
  isCurrent: boolean;
}

// --- Sessions --------------------------------------------------------------------------------------------------------

export interface ListedSession {
  /** Its position in the list of all sessions, which "/switch" takes. */
  index: number;
  id: string;
  title: string;
  workspaceId?: string;
  /** True if the chat belongs to this session. */
  active: boolean;
  /** There is a newer run of the same scheduled task. */
  isEarlierRun?: boolean;
}

export interface SessionGroup {
  id: string;
  name: string;
  sessions: ListedSession[];
  /** How many further sessions it has, which aren't listed. */
  others: number;
}

/** Without this line, the latest sessions look like all. */
export function describeOthers({ others }: SessionGroup): string[] {
  return others > 0 ? [`  还有 ${others} 项，发送 /list 和标题中的字查找`] : [];
}

export function listSessions({ agents }: BridgeNeeds, binding?: BridgeChatBinding): ListedSession[] {
  const sessions = agents.sessions.listVisibleAgentSessions();
  const newest = new Set(withoutEarlierRuns(sessions));
  const isActive = (session: AgentSessionMeta) => session.id === binding?.sessionId;
  return sessions.flatMap((session, at) => {
    if (!isActive(session) && isUnusedSession(session)) return [];
    const { id, title, workspaceId } = session;
    return { index: at + 1, id, title, workspaceId, active: isActive(session), isEarlierRun: !newest.has(session) };
  });
}

/**
 * All workspaces with their latest sessions, and at the end the sessions without a workspace. With words, only the
 * sessions whose titles hold them.
 */
export function groupSessions(all: readonly ListedSession[], words = ""): SessionGroup[] {
  const sessions = all.filter(({ title, isEarlierRun }) => (words ? holdsAllWords(title, words) : !isEarlierRun));
  const workspaces = listAgentWorkspacesByUpdatedAt();
  const known = new Set<string | undefined>(workspaces.map(({ id }) => id));
  const byWorkspace = Map.groupBy(sessions, ({ workspaceId }) => (known.has(workspaceId) ? workspaceId : ""));
  const groups = byWorkspace.has("") ? [...workspaces, { id: "", name: "未分配项目" }] : workspaces;
  return groups
    .map(({ id, name }) => {
      const own = byWorkspace.get(id) ?? [];
      const listed = own.slice(0, SESSIONS_PER_GROUP);
      return { id, name, sessions: listed, others: own.length - listed.length };
    })
    .filter((group) => !words || group.sessions.length > 0);
}

/** Finds a session by its number, by the beginning of its id, or by words of its title; of several the latest. */
export function findSession({ agents }: BridgeNeeds, argument: string): AgentSessionMeta | undefined {
  const sessions = agents.sessions.listVisibleAgentSessions();
  return (
    byNumber(sessions, argument) ??
    sessions.find(({ id }) => id.startsWith(argument)) ??
    sessions.find(({ title }) => holdsAllWords(title, argument))
  );
}

// --- Workspaces ------------------------------------------------------------------------------------------------------

export function listWorkspaceChoices(binding: BridgeChatBinding | undefined): Choice[] {
  return listAgentWorkspacesByUpdatedAt().map(({ id, name }, at) => ({
    index: at + 1,
    name,
    isCurrent: id === binding?.workspaceId,
  }));
}

/** Finds a workspace by its number, name or slug. Otherwise returns the refusal. */
export function findWorkspace(argument: string): AgentWorkspace | string {
  const workspaces = listAgentWorkspacesByUpdatedAt();
  const wanted = argument.toLowerCase();
  const found =
    byNumber(workspaces, argument) ??
    workspaces.find(({ name, slug }) => name.toLowerCase() === wanted || slug === wanted);
  return (
    found ?? `未找到项目 "${argument}"。可用: ${workspaces.map(({ name }, at) => `${at + 1}. ${name}`).join(", ")}`
  );
}

// --- Models ----------------------------------------------------------------------------------------------------------

export type ModelLookup =
  | { kind: "refusal"; text: string }
  | { kind: "channels"; channels: (Choice & { modelCount: number })[] }
  | { kind: "models"; channelName: string; channelIndex: number; models: Choice[] }
  | { kind: "choice"; channelId: string; channelName: string; modelId: string; modelName: string };

/** The argument of "/model" is empty, the number of a channel, or the numbers of a channel and a model. */
export function lookUpModel(argument: string, binding: BridgeChatBinding | undefined): ModelLookup {
  const refuse = (text: string) => ({ kind: "refusal", text }) as const;
  const channels = listModelChannels()
    .map((channel) => ({ ...channel, models: channel.models.filter(({ enabled }) => enabled) }))
    .filter(({ enabled, models }) => enabled && models.length > 0);
  if (channels.length === 0) {
    return refuse("暂无可用模型。请在电脑上打开Velmora查看。");
  }
  const [channelText, modelText] = argument.split(" ");
  if (!channelText) {
    const choices = channels.map(({ id, name, models }, at) => ({
      index: at + 1,
      name,
      modelCount: models.length,
      isCurrent: id === binding?.channelId,
    }));
    return { kind: "channels", channels: choices };
  }

  const channel = byNumber(channels, channelText);
  if (!channel) return refuse(`未找到渠道 "${channelText}"。使用 /model 查看可用渠道。`);
  const channelIndex = Number(channelText);
  if (!modelText) {
    const currentId = binding?.channelId === channel.id ? binding.modelId : undefined;
    const models = channel.models.map(({ id, name }, at) => ({ index: at + 1, name, isCurrent: id === currentId }));
    return { kind: "models", channelName: channel.name, channelIndex, models };
  }

  const model = byNumber(channel.models, modelText);
  if (!model) return refuse(`未找到模型 "${modelText}"。使用 /model ${channelIndex} 查看该渠道的模型。`);
  return { kind: "choice", channelId: channel.id, channelName: channel.name, modelId: model.id, modelName: model.name };
}

/** The default model, if the session's channel offers it. Otherwise a model of that channel, or no run could start. */
export function modelForSession(session: AgentSessionMeta, channelId: string, defaultModelId: string | undefined) {
  const offered = getModelChannel(channelId)?.models.map(({ id }) => id) ?? [];
  return [defaultModelId, session.modelId, offered[0]].find((id) => id && offered.includes(id)) ?? defaultModelId;
}

/** Such as "渠道 / 模型". */
function describeBindingModel(channelId: string | undefined, modelId: string | undefined): string {
  const channel = channelId ? getModelChannel(channelId) : undefined;
  const model = channel?.models.find(({ id }) => id === modelId);
  const names = `${channel?.name ?? (channelId || "未设置")} / ${model?.name ?? (modelId || "未设置")}`;
  return model ? names : `${names}（已失效）`;
}

// --- The state of a chat ---------------------------------------------------------------------------------------------

export interface Switchable {
  name: string;
  enabled: boolean;
}

export interface ChatState {
  session?: { id: string; title: string; model: string };
  workspace?: {
    name: string;
    slug: string;
    mcpServers: Switchable[];
    skills: Switchable[];
    folder: string;
    workspaceFiles: string[];
    sessionFiles: string[];
  };
}

/** Call this before `lookUpChatState`, which lists the project's files. */
export async function askProjectDisk(binding: BridgeChatBinding | undefined): Promise<void> {
  const workspace = binding && getAgentWorkspace(binding.workspaceId);
  if (workspace) await awayDisks.ask([resolveWorkspaceFilesPath(workspace.slug)]);
}

export function lookUpChatState(
  { agents }: BridgeNeeds,
  binding: BridgeChatBinding | undefined,
  defaults: { channelId?: string; modelId?: string },
  tree?: FileTreeOptions,
): ChatState {
  if (!binding) return {};
  const { sessionId } = binding;
  const session = {
    id: sessionId,
    title: agents.sessions.getAgentSessionMeta(sessionId)?.title ?? "未知",
    model: describeBindingModel(binding.channelId || defaults.channelId, binding.modelId || defaults.modelId),
  };
  const workspace = getAgentWorkspace(binding.workspaceId);
  if (!workspace) return { session };
  const { name, slug } = workspace;
  const { servers } = getWorkspaceMcpConfig(slug);
  const { own, library } = listSkillsOf(slug);
  const indentedTree = (root: string) => buildFileTree(root, tree).map((line) => `  ${line}`);
  const folder = resolveWorkspaceFilesPath(slug);
  return {
    session,
    workspace: {
      name,
      slug,
      // `enabled` may be missing in "mcp.json", since people also write that file by hand.
      mcpServers: Object.entries(servers).map(([name, { enabled }]) => ({ name, enabled: enabled !== false })),
      skills: [...own, ...library.filter(({ enabled }) => enabled)].map(({ name, enabled }) => ({ name, enabled })),
      folder,
      workspaceFiles: indentedTree(folder),
      sessionFiles: indentedTree(resolveAgentSessionWorkspacePath(slug, sessionId)),
    },
  };
}

/** A part of a reply, after an empty line. Empty if there are no lines. */
export function section(heading: string, lines: readonly string[]): string[] {
  return lines.length > 0 ? ["", heading, ...lines] : [];
}
