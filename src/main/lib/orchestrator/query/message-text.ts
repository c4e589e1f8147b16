// The text that the model gets for a user's message: the message, behind blocks for what it points to.
import type { AgentMessageMentions, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { nameReferences } from "@velmora/shared/utils/mention-tokens.ts";
import { minuteText } from "@velmora/shared/utils/minute-text.ts";
import { isFromPerson, saidAt } from "@velmora/shared/utils/user-message.ts";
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
  /** When the person wrote it, if it has waited since. */
  writtenAt?: number;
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
    tellWhenWritten(context),
    nameReferences(message, (id) => sessions.getAgentSessionMeta(id)?.title),
  ];
  return blocks.filter(Boolean).join("\n\n");
}

const USUAL_WAIT_MS = 60 * 60_000;

/** Otherwise a message that was overtaken by later ones would count as the person's newest word. */
function tellWhenWritten({ writtenAt, session, messageUuid, sessions }: MessageTextContext): string {
  if (!writtenAt) return "";
  const isOvertaken = () => {
    for (const line of sessions.latestMessages(session.id)) {
      if (isFromPerson(line) && line.uuid !== messageUuid) return saidAt(line) > writtenAt;
    }
    return false;
  };
  if (Date.now() - writtenAt < USUAL_WAIT_MS && !isOvertaken()) return "";
  return `<written_at>下面这条消息写于 ${minuteText(writtenAt)}，等到现在才发出。它与用户后来说的不一致时，以后来的为准。</written_at>`;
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
