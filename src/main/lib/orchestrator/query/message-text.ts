// The text that the model gets for a user's message: the message, behind blocks for what it points to.
import type { AgentMessageMentions, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { nameReferences } from "@velmora/shared/utils/mention-tokens.ts";
import { buildReferencedSessionsPrompt, type SessionReader } from "../../prompts/session-context.ts";
import type { DelegationServices } from "../../run/run-needs.ts";
import { resolveSessionSpecialist, takesSpecialists } from "../../sessions/session-specialist.ts";
import { findRunSkillName } from "../../skills/run-skills.ts";

export interface MessageTextContext {
  session: AgentSessionMeta;
  workspaceSlug: string | undefined;
  /** Whether the agent can hand work to specialists. */
  collaborationAvailable: boolean;
  /** Absent if the text doesn't reach the agent as a message of its own. */
  messageUuid?: string;
  /** True if the message joins a run that is in progress. */
  joinsRun?: boolean;
  sessions: SessionReader;
  delegation: DelegationServices;
}

export function buildMessageText(message: string, mentions: AgentMessageMentions, context: MessageTextContext): string {
  const { session, collaborationAvailable, messageUuid, joinsRun, sessions, delegation } = context;
  const { mentionedAgentIds = [], mentionedSessionIds = [] } = mentions;
  const blocks = [
    mentionedAgentIds.length === 0
      ? ""
      : delegation.buildMentionedSpecialistsPrompt(mentionedAgentIds, { collaborationAvailable }),
    buildMentionedToolsPrompt(mentions, context),
    buildReferencedSessionsPrompt(sessions, session.id, mentionedSessionIds),
    takesSpecialists(session) ? delegation.tellSpecialistReplies(session.id, { uuid: messageUuid, joinsRun }) : "",
    nameReferences(message, (id) => sessions.getAgentSessionMeta(id)?.title),
  ];
  return blocks.filter(Boolean).join("\n\n");
}

function buildMentionedToolsPrompt(
  { mentionedSkills = [], mentionedMcpServers = [] }: AgentMessageMentions,
  { session, workspaceSlug }: MessageTextContext,
): string {
  if (mentionedSkills.length + mentionedMcpServers.length === 0) return "";
  return [
    "<mentioned_tools>",
    "用户在消息中明确引用了以下工具，请在本次回复中主动调用：",
    // The agent loop replaces each of these lines by the skill's text.
    ...mentionedSkills.map((slug) => {
      const name = workspaceSlug && findRunSkillName(slug, workspaceSlug, resolveSessionSpecialist(session));
      return name
        ? `- 技能「${name}」：它的说明已附在本条消息最前面的 <skill name="${escapeMarkup(name)}"> 中，请照它做。`
        : `- 技能「${slug}」：现在不可用，请告诉用户。`;
    }),
    ...mentionedMcpServers.map((name) => `- MCP 服务器: ${name}（请使用此 MCP 服务器的工具来完成任务）`),
    "</mentioned_tools>",
  ].join("\n");
}

export const COMPACT_COMMAND = "/compact";

export function isCompactCommand(userMessage: string): boolean {
  return userMessage.trim() === COMPACT_COMMAND;
}
