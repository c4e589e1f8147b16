// The text that the model gets for a user's message: the message, behind blocks for what it points to.
import type { AgentMessageMentions, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { buildReferencedSessionsPrompt, type SessionReader } from "../../prompts/session-context.ts";
import type { DelegationServices } from "../../run/run-needs.ts";
import { isAgentMarketPreviewEnabled } from "../../settings/settings-service.ts";
import { qualifyWorkspaceSkillName } from "../../workspaces/plugin-manifest.ts";

export interface MessageTextContext {
  session: AgentSessionMeta;
  workspaceSlug: string | undefined;
  /** Whether the agent can hand work to specialists. */
  collaborationAvailable: boolean;
  sessions: SessionReader;
  delegation: DelegationServices;
}

export function buildMessageText(message: string, mentions: AgentMessageMentions, context: MessageTextContext): string {
  const { session, workspaceSlug, collaborationAvailable, sessions, delegation } = context;
  const knowsSpecialists = !session.teamAgentId && isAgentMarketPreviewEnabled();
  const { mentionedAgentIds = [], mentionedSessionIds = [] } = mentions;
  const blocks = [
    session.teamAgentId || mentionedAgentIds.length === 0
      ? ""
      : delegation.buildMentionedSpecialistsPrompt(mentionedAgentIds, { collaborationAvailable }),
    buildMentionedToolsPrompt(mentions, workspaceSlug),
    buildReferencedSessionsPrompt(sessions, session.id, mentionedSessionIds, workspaceSlug),
    knowsSpecialists ? delegation.buildMentionedSpecialistResults(session.id) : "",
    message,
  ];
  return blocks.filter(Boolean).join("\n\n");
}

function buildMentionedToolsPrompt(
  { mentionedSkills = [], mentionedMcpServers = [] }: AgentMessageMentions,
  workspaceSlug: string | undefined,
): string {
  if (mentionedSkills.length + mentionedMcpServers.length === 0) return "";
  return [
    "<mentioned_tools>",
    "用户在消息中明确引用了以下工具，请在本次回复中主动调用：",
    ...mentionedSkills.map((skill) => {
      return `- Skill: ${qualifyWorkspaceSkillName(workspaceSlug, skill)}（请立即调用此 Skill）`;
    }),
    ...mentionedMcpServers.map((name) => `- MCP 服务器: ${name}（请使用此 MCP 服务器的工具来完成任务）`),
    "</mentioned_tools>",
  ].join("\n");
}

export const COMPACT_COMMAND = "/compact";

export function isCompactCommand(userMessage: string): boolean {
  return userMessage.trim() === COMPACT_COMMAND;
}
