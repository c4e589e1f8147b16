// Sends a message that names a specialist to that specialist at once, without the main agent. With later messages, the
// main agent is told the specialist's replies.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentStreamPayload } from "@velmora/shared/types/agent-stream.ts";
import { nameMentions, tellMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { taskText } from "@velmora/shared/utils/task-text.ts";
import { withoutQuotes } from "@velmora/shared/utils/user-message.ts";
import { lines, paragraphs } from "../prompts/sections/markdown.ts";
import { spokenText } from "../run/last-answer.ts";
import type { DelegationServices } from "../run/run-needs.ts";
import { isBound } from "../sessions/team-association.ts";
import { snapshotWorkingPersona } from "../specialists/specialist-runtime.ts";
import { getAgentPersona, isBuiltinAgentPersona } from "../specialists/specialist-store.ts";
import { buildDelegationTaskWithSharedContext, summarizeChildResult } from "./delegation-texts.ts";
import type { Delegations } from "./delegations.ts";
import { assertCanCreateDelegation, findStarted, startDelegation } from "./start-delegation.ts";
import { replyKey } from "./told-ends.ts";

const HISTORY_MESSAGES = 6;
const REPORTED_RESULTS = 6;
const FIRST_MENTION = /&agent:\S+\s*/;

type Mention = Parameters<DelegationServices["startMentionedSpecialist"]>[1];

/** The part of delegation that belongs to the conversations in which specialists are named. */
export function createMentions(delegations: Delegations) {
  const { sessions } = delegations.agents;
  const titleOf = (sessionId: string) => sessions.getAgentSessionMeta(sessionId)?.title;

  /** `parent` contains the model and the mode of this message. */
  function startMentionedSpecialist(parent: AgentSessionMeta, mention: Mention): AgentSessionMeta {
    const [agentId, ...others] = specialistIds(mention.agentIds);
    if (!agentId || others.length > 0) throw new Error("一次请点名一位专员");
    const { id: sessionId, channelId, modelId, workspaceId, permissionMode } = parent;
    const context = { sessionId, delegations, channelId, modelId, workspaceId, permissionMode };
    // The program may have died when the specialist had begun, but the message still counted as waiting.
    const started = findStarted(context, mention.messageUuid);
    if (started) return started;
    assertCanCreateDelegation(context);
    if (parent.specialistId || isBound(parent)) throw new Error("请回到Velmora Agent 的对话里点名专员");
    const { name } = snapshotWorkingPersona(agentId);

    const background = [describeHistory(sessionId, mention.messageUuid), describeReplies(listDelivered(sessionId))];
    const task = buildDelegationTaskWithSharedContext(
      paragraphs(...background.filter(Boolean)),
      paragraphs(
        "用户点名了你，请直接处理以下请求。引用文件见请求原文；使用自己的技能与 MCP，在同一工作区交付。",
        tellMentions(mention.message, titleOf),
      ),
    );
    mention.beforeStart?.();
    const { record } = startDelegation(context, {
      orderKey: mention.messageUuid,
      agentId,
      title: `${name}：${nameTask(mention.rawMessage)}`,
      task,
      expectedOutput: "直接回复用户，清楚给出结论、依据和成果文件路径。缺少必要信息时使用 AskUserQuestion 向用户提问。",
      sourceMentionMessageUuid: mention.messageUuid,
      references: mention.references,
    });
    return sessions.getAgentSessionMeta(record.childSessionId)!;
  }

  /**
   * The title of the task. The specialist's token must be removed before other tokens are replaced by names, which may
   * contain spaces.
   */
  const nameTask = (rawMessage: string) =>
    nameMentions(withoutQuotes(taskText(rawMessage)).replace(FIRST_MENTION, ""), titleOf).trim();

  function describeHistory(sessionId: string, exceptUuid: string): string {
    const said: string[] = [];
    for (const message of sessions.latestMessages(sessionId)) {
      if (said.length === HISTORY_MESSAGES) break;
      const text = message.uuid !== exceptUuid && spokenText(message);
      if (text)
        said.unshift(`${message.type === "user" ? "用户" : "Velmora Agent"}原文：\n${tellMentions(text, titleOf)}`);
    }
    return said.length > 0 ? lines("以下是主对话最近的原文，只作背景，以本次用户请求为准。", paragraphs(...said)) : "";
  }

  const listDelivered = (parentSessionId: string) =>
    delegations
      .childrenOf(parentSessionId)
      .filter((child) => child.sourceMentionMessageUuid && child.delegationStatus === "completed")
      .sort((one, other) => one.createdAt - other.createdAt);

  /** Empty if there are no replies. */
  function describeReplies(delivered: readonly AgentSessionMeta[]): string {
    const replies = delivered
      .slice(-REPORTED_RESULTS)
      .map(({ id, title, specialistSnapshot }) =>
        lines(
          `${specialistSnapshot?.name ?? "专员"}的回复（任务：${title}）：`,
          summarizeChildResult(sessions.latestMessages(id)),
        ),
      );
    if (replies.length === 0) return "";
    return lines(
      "<specialist_results>",
      "以下是专员直接交付的结果，请保留其来源归属：",
      paragraphs(...replies),
      "</specialist_results>",
    );
  }

  /**
   * Tells the main agent the replies that it doesn't know yet. It is told a reply again if the message that contained
   * it is no longer in its memory, because that was lost, cut or summarised.
   */
  const tellSpecialistReplies: DelegationServices["tellSpecialistReplies"] = (sessionId, { uuid, joinsRun }) => {
    const { toldSpecialistReplies: told = {}, piEntryBindings = {} } = sessions.getAgentSessionMeta(sessionId) ?? {};
    // If the message joins a run, earlier messages of that run are in the agent's memory, though the session's record
    // only lists them when the run ends.
    const isKnown = (messageUuid: string | undefined) =>
      messageUuid !== undefined && (joinsRun || Object.hasOwn(piEntryBindings, messageUuid));
    const news = listDelivered(sessionId).filter((child) => !isKnown(told[replyKey(child)]));
    if (uuid && news.length > 0) {
      const toldNow = Object.fromEntries(news.map((child) => [replyKey(child), uuid]));
      sessions.updateAgentSessionMeta(sessionId, { toldSpecialistReplies: { ...told, ...toldNow } });
    }
    return describeReplies(news);
  };

  /**
   * After a summary, the replies must be told again, since the summary doesn't contain them word for word. Called for
   * every event of every session.
   */
  function forgetToldReplies(sessionId: string, payload: AgentStreamPayload): void {
    if (payload.kind !== "sdk_message" || !isSummary(payload.message)) return;
    if (!sessions.getAgentSessionMeta(sessionId)?.toldSpecialistReplies) return;
    sessions.updateAgentSessionMeta(sessionId, { toldSpecialistReplies: undefined });
  }

  return { startMentionedSpecialist, tellSpecialistReplies, forgetToldReplies };
}

const specialistIds = (ids: readonly string[]) =>
  [...new Set(ids)].filter((id) => id.trim() && !isBuiltinAgentPersona(id.trim()));

const isSummary = (message: object) => "subtype" in message && message.subtype === "compact_boundary";

/** For a message whose specialists were not started directly: asks the main agent to delegate the work to them. */
export function buildMentionedSpecialistsPrompt(
  agentIds: readonly string[],
  { collaborationAvailable }: { collaborationAvailable: boolean },
): string {
  const named = specialistIds(agentIds).map((id) => {
    const persona = getAgentPersona(id);
    if (!persona) return `- 已删除的专员（agentId: ${id}），无法派活，请告诉用户`;
    return `- ${persona.name}（agentId: ${id}）${persona.description && `：${persona.description}`}`;
  });
  if (named.length === 0) return "";
  return lines(
    "<mentioned_specialists>",
    "用户在消息中点名让以下专员处理：",
    ...named,
    collaborationAvailable
      ? "请调用 mcp__collaboration__delegate_agent，agentId 填上面的值，task 写清用户要做的事和所需的材料；再用 wait_for_delegations 等待结果，在本对话里汇报，并说明哪些内容来自专员。"
      : "本会话不能派活（例如它本身就是专员的子会话）。请直接告诉用户，到 Velmora Agent 的对话里点名这位专员。",
    "</mentioned_specialists>",
  );
}
