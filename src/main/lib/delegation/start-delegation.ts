// Delegates a task to a new session in the parent's workspace. The person can see and open it like any other.
import { randomUUID } from "node:crypto";
import type { AgentSessionMeta, MessageReferences } from "@velmora/shared/types/agent-session.ts";
import type { AgentPersona } from "@velmora/shared/types/specialist.ts";
import { resolveDelegationModel } from "../models/delegation-models.ts";
import { beginUnfinished } from "../orchestrator/run-stages/unfinished-run.ts";
import { truncateText } from "../run/last-answer.ts";
import { derivedId } from "../sessions/derived-id.ts";
import { snapshotAgentPersona } from "../specialists/specialist-runtime.ts";
import { assertNonBlank } from "../tools/check-arguments.ts";
import { type CollaborationToolContext, getCurrentParentPermissionMode, type Parent } from "./delegation-context.ts";
import {
  type DelegationRecord,
  type DelegationRole,
  MAX_RUNNING_DELEGATIONS_PER_PARENT,
} from "./delegation-records.ts";
import { resolveDelegationSpecialist, resolveSpecialistDefaultTarget } from "./delegation-targets.ts";
import * as texts from "./delegation-texts.ts";
import { getDelegationRecordForContinuation } from "./delegation-views.ts";

export interface DelegationRequest {
  task: string;
  /** What all tasks of a batch have in common. The child reads it before its task. */
  sharedContext?: string;
  /** The specialist for the task. If absent, a general child gets it. */
  agentId?: string;
  title?: string;
  role?: DelegationRole;
  expectedOutput?: string;
  modelId?: string;
  thinkingLevel?: unknown;
  /**
   * Names the order within the conversation. If it is given again, because a crash has kept its answer from the parent,
   * the child that works on it is returned.
   */
  orderKey: string;
  /** The next two are only present if the person has named the specialist in a message. */
  sourceMentionMessageUuid?: string;
  references?: MessageReferences;
}

export interface StartedDelegation {
  record: DelegationRecord;
  /** Explains why the specialist doesn't use its own model. */
  modelFallbackNote?: string;
}

export function assertCanCreateDelegation(context: CollaborationToolContext, count = 1): void {
  const { sessionId, delegations } = context;
  const session = delegations.agents.sessions.getAgentSessionMeta(sessionId);
  if (context.triggeredBy === "delegation" || session?.delegationDepth) {
    throw new Error("协作子会话不能继续创建新的子会话");
  }
  const running = delegations.countRunning(sessionId);
  if (running + count > MAX_RUNNING_DELEGATIONS_PER_PARENT) {
    throw new Error(
      `当前父会话已有 ${running} 个运行中的协作子会话，最多允许 ${MAX_RUNNING_DELEGATIONS_PER_PARENT} 个`,
    );
  }
  if (!context.channelId) throw new Error("创建协作子会话需要可用的 channelId");
  if (!context.workspaceId) throw new Error("创建协作子会话需要绑定项目");
}

const delegationIdOf = ({ sessionId }: Parent, orderKey: string) => derivedId(`${sessionId} ${orderKey}`);

/** The child that works on this order already. */
export function findStarted(parent: Parent, orderKey: string): AgentSessionMeta | undefined {
  const id = delegationIdOf(parent, orderKey);
  return parent.delegations.childrenOf(parent.sessionId).find(({ sourceDelegationId }) => sourceDelegationId === id);
}

/** Call `assertCanCreateDelegation` first. The child's run is started but not awaited. */
export function startDelegation(context: CollaborationToolContext, request: DelegationRequest): StartedDelegation {
  const { sessionId: parentSessionId, workspaceId, delegations } = context;
  const delegationId = delegationIdOf(context, request.orderKey);
  const started = findStarted(context, request.orderKey);
  if (started) {
    const record = getDelegationRecordForContinuation(context, delegationId)!;
    return { record, modelFallbackNote: started.delegationModelFallbackNote };
  }
  const { agents } = delegations;
  const { mentionedSkills, mentionedMcpServers, mentionedSessionIds, additionalDirectories } = request.references ?? {};
  const ownTask = assertNonBlank(request.task, "task");
  const task = texts.buildDelegationTaskWithSharedContext(request.sharedContext, ownTask);
  const specialist = resolveDelegationSpecialist(request.agentId);
  const reasoningLevel = texts.assertThinkingLevel(request.thinkingLevel);
  const { channelId, modelId, modelFallbackNote } = chooseModel(context, request.modelId, specialist);
  const record: DelegationRecord = {
    delegationId,
    parentSessionId,
    childSessionId: randomUUID(),
    channelId,
    modelId,
    title: texts.normalizeTitle(request.title, `${specialist?.name ?? "协作"}：${ownTask}`),
    role: request.role ?? "custom",
    goal: truncateText(task, texts.DELEGATION_GOAL_CHAR_LIMIT),
    permissionMode: getCurrentParentPermissionMode(agents, context),
    status: "running",
    startedAt: Date.now(),
    blockedEvents: [],
    completion: Promise.withResolvers(),
  };
  const userMessage = texts.buildDelegationPrompt(record, task, request.expectedOutput, specialist?.name);
  const message = { text: userMessage, uuid: randomUUID() };

  const child = agents.sessions.createAgentSession({
    title: record.title,
    channelId,
    modelId,
    workspaceId,
    // Written together with the record. After a crash in between, the child would otherwise look like a separate
    // session, or wouldn't know its task.
    initial: {
      ...linksOf(record, agents.sessions.getAgentSessionMeta(parentSessionId)),
      ...beginUnfinished(
        {
          sessionId: record.childSessionId,
          userMessage,
          channelId,
          modelId,
          mentionedSkills,
          mentionedMcpServers,
          mentionedSessionIds,
          additionalDirectories,
        },
        message,
      ),
      reasoningLevel,
      delegationModelFallbackNote: modelFallbackNote,
      sourceMentionMessageUuid: request.sourceMentionMessageUuid,
      ...(specialist && { specialistId: specialist.id, specialistSnapshot: snapshotAgentPersona(specialist) }),
    },
  });
  record.thinkingLevel = child.reasoningLevel;
  delegations.records.set(record.delegationId, record);
  delegations.pruneFinished();

  delegations.start(record, {
    ...child.durableInput,
    resumePending: true,
    workspaceId,
    startedAt: record.startedAt,
  });
  return { record, modelFallbackNote };
}

function chooseModel(
  context: CollaborationToolContext,
  requested: string | undefined,
  specialist: AgentPersona | undefined,
): { channelId: string; modelId?: string; modelFallbackNote?: string } {
  if (typeof requested === "string") {
    return resolveDelegationModel({
      modelId: requested,
      parentChannelId: context.channelId,
      purpose: "创建协作子会话",
    });
  }
  const own = resolveSpecialistDefaultTarget(context, specialist);
  if (own && "modelId" in own) return own;
  const modelId = context.modelId?.trim() || undefined;
  return { channelId: context.channelId!, modelId, modelFallbackNote: own?.fallbackReason };
}

/**
 * The fields by which the child's session belongs to its parent. They are all that is left of a delegation after a
 * restart.
 */
function linksOf(record: DelegationRecord, parent: AgentSessionMeta | undefined) {
  const { parentSessionId } = record;
  return {
    id: record.childSessionId,
    parentSessionId,
    rootSessionId: parent?.rootSessionId ?? parentSessionId,
    sourceDelegationId: record.delegationId,
    sourceAutomationId: parent?.sourceAutomationId,
    delegationRole: record.role,
    delegationStatus: record.status,
    endToldBy: "",
    delegationDepth: (parent?.delegationDepth ?? 0) + 1,
    delegationGoal: record.goal,
    permissionMode: record.permissionMode,
  } satisfies Partial<AgentSessionMeta>;
}
