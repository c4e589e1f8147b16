// What the phone can do with the sessions of this computer, and the events that it gets.
import { randomUUID } from "node:crypto";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type {
  AgentSessionMeta,
  AskUserResponse,
  ExitPlanRequest,
  ExitPlanResponse,
  PermissionBehavior,
} from "@velmora/shared/types/agent-session.ts";
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import type {
  RemoteListing,
  RemoteMethods,
  RemoteSessionItem,
  RemoteTranscript,
} from "@velmora/shared/types/remote-control.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { asksToGoOn } from "@velmora/shared/utils/go-on.ts";
import type { Page } from "../../../host/host.ts";
import { readSubmittedPlan } from "../approvals/plan-files.ts";
import { type AnswerNeeds, createRequestAnswers, type RequestAnswers } from "../approvals/request-answers.ts";
import { isBound } from "../sessions/team-association.ts";
import { getSettings } from "../settings/settings-service.ts";
import { getAgentWorkspace, listAgentWorkspaces } from "../workspaces/workspace-index.ts";
import {
  MAX_RESPONSE_BYTES,
  projectPayload,
  projectRequest,
  projectTranscript,
  type RemotePayload,
} from "./projection.ts";

const SESSION_LIMIT = 100;
const REMEMBERED_MESSAGES = 100;
/** Else the agent answers with nothing but the name of what it has written. */
const FOR_AGENT = "<!-- 这条消息来自手机。对方在那里打不开这台电脑上的文件，要紧的内容直接写进回复。 -->";
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export interface RemoteAgentNeeds extends AnswerNeeds {
  /** The page of the main window, if that is open. */
  getMainPage(): Page | undefined;
}

type Sent = RemoteMethods["send_message"]["result"];
type PayloadHandler = (sessionId: string, payload: RemotePayload) => void;
type RequestEvent = Extract<VelmoraEvent, { request: unknown }>;

export class RemoteAgentApi {
  readonly #needs: RemoteAgentNeeds;
  readonly #answers: RequestAnswers;
  readonly #handlers = new Set<PayloadHandler>();
  /** The results by the message's id. */
  readonly #sent = new Map<string, Promise<Sent>>();

  constructor(needs: RemoteAgentNeeds) {
    this.#needs = needs;
    this.#answers = createRequestAnswers(needs);
  }

  listSessions(): RemoteListing {
    const sessions = this.#needs.agents.sessions.listActiveAgentSessions().filter(isVisible);
    return {
      sessions: sessions.slice(0, SESSION_LIMIT).map((session) => this.#toItem(session)),
      workspaces: listAgentWorkspaces().map(({ id, name }) => ({ id, name })),
    };
  }

  getTranscript(sessionId: string): RemoteTranscript {
    const { sessions, agent } = this.#needs.agents;
    const { title } = this.#requireSession(sessionId);
    const running = agent.isAgentSessionActive(sessionId);
    const stored = takeLatest(sessions.latestMessages(sessionId));
    return {
      items: projectTranscript([...stored, ...agent.getLiveAgentSessionSDKMessages(sessionId)]),
      running,
      interrupted: agent.isAgentSessionInterrupted(sessionId),
      title,
      pending: this.#requestsOf(sessionId).flatMap((event) => projectRequest(withPlanText(event)) ?? []),
    };
  }

  /**
   * Answers as soon as the run was started, or the message was queued. A message that arrives twice gets the first
   * answer again.
   */
  sendMessage(sessionId: string, text: string, messageId = ""): Promise<Sent> {
    const uuid = UUID.test(messageId) ? messageId : randomUUID();
    const sent = this.#sent.get(uuid) ?? this.#startOrEnqueue(sessionId, text, uuid);
    this.#sent.set(uuid, sent);
    sent.catch(() => this.#sent.delete(uuid));
    if (this.#sent.size > REMEMBERED_MESSAGES) this.#sent.delete(this.#sent.keys().next().value!);
    return sent;
  }

  async #startOrEnqueue(sessionId: string, text: string, uuid: string): Promise<Sent> {
    const { agent } = this.#needs.agents;
    const session = this.#requireSession(sessionId);
    const settings = getSettings();
    const channelId = session.channelId || settings.agentChannelId;
    if (!channelId) throw new Error("请先在电脑上选择模型");
    const userItemId = `user:${uuid}`;
    const reportRefusal = (error: unknown) => {
      const message = errorMessage(error, "运行失败");
      for (const handler of this.#handlers) handler(sessionId, { kind: "run_error", message });
    };
    const input = {
      sessionId,
      userMessage: text.startsWith("/") ? text : `${FOR_AGENT}\n\n${text}`,
      rawUserMessage: text,
      userMessageUuid: uuid,
      channelId,
      modelId: session.modelId || settings.agentModelId,
      workspaceId: session.workspaceId,
      permissionModeOverride: session.permissionMode,
    };
    if (agent.isAgentSessionBusy(sessionId)) {
      const page = this.#needs.getMainPage();
      if (!page) throw new Error("请先在电脑上打开Velmora窗口");
      if (asksToGoOn(text) && agent.isAgentSessionInterrupted(sessionId)) {
        agent.resumeAgent(sessionId, page).catch(reportRefusal);
        return { userItemId, disposition: "started" };
      }
      const waiting = { ...input, queueMessageId: uuid, dispatch: "after_current" } as const;
      const { disposition } = await agent.submitOrEnqueueAgentMessage(waiting, page);
      // Resumes the interrupted run first, since the phone has no other way to do so. The message waits until it has
      // ended.
      if (agent.isAgentSessionInterrupted(sessionId)) agent.resumeAgent(sessionId, page).catch(reportRefusal);
      return { userItemId, disposition: disposition === "queued" ? "queued" : "started" };
    }
    // Marks the session as taken over by the person, so that the next run of the scheduled task gets another one.
    const graduates = session.sourceAutomationId && !session.automationGraduated;
    if (graduates || session.archived) {
      const changes = { archived: false, ...(graduates && { automationGraduated: true }) };
      this.#needs.agents.sessions.updateAgentSessionMeta(sessionId, changes);
    }
    // No callbacks are needed, since the end of the run is reported like that of any other. Only a refused start has to
    // be logged.
    agent.runAgentHeadless(input, { source: "bridge", onError() {}, onComplete() {} }).catch((error) => {
      this.#sent.delete(uuid);
      reportRefusal(error);
    });
    return { userItemId, disposition: "started" };
  }

  createSession(workspaceId: string | undefined): RemoteSessionItem {
    if (workspaceId && !getAgentWorkspace(workspaceId)) throw new Error("这个项目已删除，请选择另一个项目");
    const { agentChannelId: channelId, agentModelId: modelId } = getSettings();
    const input = { channelId, workspaceId, modelId, initial: { agentRuntime: "pi" } } as const;
    return this.#toItem(this.#needs.agents.sessions.createAgentSession(input));
  }

  async stop(sessionId: string): Promise<void> {
    this.#needs.hooks.bots.stopSessionMirrorRun(sessionId);
    await this.#needs.agents.agent.stopAgent(sessionId);
  }

  respondPermission(requestId: string, behavior: PermissionBehavior): void {
    assertAnswered(this.#answers.permission(requestId, behavior, this.#needs.getMainPage()));
  }

  respondAskUser(response: AskUserResponse): void {
    assertAnswered(this.#answers.askUser(response, this.#needs.getMainPage()));
  }

  async respondExitPlan(response: ExitPlanResponse): Promise<void> {
    assertAnswered(await this.#answers.exitPlan(response, this.#needs.getMainPage()));
  }

  /** The returned function ends the subscription. */
  subscribe(handler: PayloadHandler): () => void {
    const { sessions, events, agent } = this.#needs.agents;
    const isShown = (sessionId: string) => isVisible(sessions.getAgentSessionMeta(sessionId));
    this.#handlers.add(handler);
    const offEvents = events.on((sessionId, payload) => {
      if (!isShown(sessionId)) return;
      handler(
        sessionId,
        payload.kind === "velmora_event" ? { ...payload, event: withPlanText(payload.event) } : payload,
      );
    });
    const offEnds = agent.onRunEnded(({ sessionId, outcome }) => {
      if (!isShown(sessionId)) return;
      handler(
        sessionId,
        outcome.status === "failed" ? { kind: "run_error", message: outcome.error } : { kind: "run_ended" },
      );
    });
    return () => {
      this.#handlers.delete(handler);
      offEvents();
      offEnds();
    };
  }

  #requireSession(sessionId: string): AgentSessionMeta {
    const session = this.#needs.agents.sessions.getAgentSessionMeta(sessionId);
    if (!session) throw new Error("工作不存在");
    return session;
  }

  #toItem({ id, title, workspaceId, updatedAt }: AgentSessionMeta): RemoteSessionItem {
    const running = this.#needs.agents.agent.isAgentSessionActive(id);
    return { id, title, workspaceId, updatedAt, running, waiting: running && this.#requestsOf(id).length > 0 };
  }

  /** The open requests, in the form of the events that have announced them. */
  #requestsOf(sessionId: string): RequestEvent[] {
    const { permissions, questions, plans } = this.#needs.agents;
    const all: RequestEvent[] = [
      ...permissions.getPendingRequests().map((request) => ({ type: "permission_request", request }) as const),
      ...questions.getPendingRequests().map((request) => ({ type: "ask_user_request", request }) as const),
      ...plans.getPendingRequests().map((request) => ({ type: "exit_plan_mode_request", request }) as const),
    ];
    return all.filter(({ request }) => request.sessionId === sessionId);
  }
}

/**
 * Returns the latest messages in their order, as many as can be sent at once. Reading all of a long session would block
 * the core for seconds.
 */
function takeLatest(newestFirst: Iterable<SDKMessage>): SDKMessage[] {
  const latest: SDKMessage[] = [];
  let length = 0;
  for (const message of newestFirst) {
    latest.push(message);
    length += JSON.stringify(projectPayload({ kind: "sdk_message", message })).length;
    if (length > MAX_RESPONSE_BYTES) break;
  }
  return latest.reverse();
}

function isVisible(session: AgentSessionMeta | undefined): boolean {
  return session !== undefined && !session.parentSessionId && !isBound(session);
}

function assertAnswered(wasWaiting: boolean): void {
  if (!wasWaiting) throw new Error("该请求已处理");
}

/** Adds the plan's text, since the phone can't open the file. */
function withPlanText(event: VelmoraEvent): VelmoraEvent {
  if (event.type !== "exit_plan_mode_request" || !event.request.planDocument) return event;
  const plan = readSubmittedPlan(event.request.planDocument) ?? "计划文件已变化或无法读取，请在电脑上查看并重新提交。";
  const request: ExitPlanRequest = { ...event.request, toolInput: { ...event.request.toolInput, plan } };
  return { ...event, request };
}
