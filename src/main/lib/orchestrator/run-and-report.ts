// Runs messages for pages and for callers without one, and tells everybody of their end in one fixed order. Each run holds
// the session's start, and stays in the account's data folder in which it began.

import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSendMessageInput, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentStreamCompletePayload, VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { Page } from "../../../host/host.ts";
import { findOfferedModel } from "../models/offered-model.ts";
import type {
  AgentEventBus,
  EndedRun,
  HeadlessRunCallbacks,
  RunEndListener,
  RunExtensions,
  RunOutcome,
} from "../run/contracts.ts";
import type { RunServices } from "../run/run-needs.ts";
import type { SessionStart } from "../run/session-starts.ts";
import {
  resolveTeamAgentRuntime,
  type TeamAgentRuntime,
  type TeamAgentRuntimeResolver,
  toTeamAgentInput,
} from "../run/team-agent-runtime.ts";
import type { AgentQueueCoordinator } from "../run-queue/run-queue.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import { toSessionView } from "../sessions/session-view.ts";
import { withAgentDataScope } from "../storage/config-paths.ts";
import type { PageStreams } from "../streams/page-streams.ts";
import type { StreamRoute } from "../streams/stream-routes.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import type { AgentOrchestrator } from "./orchestrator.ts";
import { assertProjectWorkspaceExecutionAllowed, type ProjectStatusResolver } from "./project-guard.ts";
import type { AgentRunCallbacks, RunCompletionDetails } from "./run-stages/run-order.ts";

export interface RunnerNeeds {
  orchestrator: AgentOrchestrator;
  sessions: SessionStore;
  events: AgentEventBus;
  streams: PageStreams;
  queue: AgentQueueCoordinator;
  services: RunServices;
  /** Hooks of the team edition. */
  resolveTeamRuntime?: TeamAgentRuntimeResolver;
  resolveProjectStatus?: ProjectStatusResolver;
}

/** A run as the one sees it who has started it. */
interface Caller {
  /** Names the caller in the usage log. */
  source: string;
  /** The waiting message that the run is for. */
  servedMessageId?: string;
  announce(run: { startedAt: number; runGeneration: number; userMessage?: string; userMessageUuid?: string }): void;
  /** Callers without a page of their own. */
  headless?: HeadlessRunCallbacks;
}

interface Prepared {
  input: AgentSendMessageInput;
  teamRuntime?: TeamAgentRuntime;
}

export class AgentRunner {
  readonly #needs: RunnerNeeds;
  readonly #endListeners = new Set<RunEndListener>();

  constructor(needs: RunnerNeeds) {
    this.#needs = needs;
  }

  onRunEnded(listener: RunEndListener): () => void {
    this.#endListeners.add(listener);
    return () => this.#endListeners.delete(listener);
  }

  runForPage(input: AgentSendMessageInput, page: Page, start: SessionStart): Promise<void> {
    return this.#hold(start, async () => {
      const { sessions, events, streams, services } = this.#needs;
      const { sessionId, startedAt } = input;
      const source = input.triggeredBy ?? "desktop";
      await services.hooks.bots.startSessionMirrorRun(sessionId);
      let prepared: Prepared;
      try {
        prepared = await this.#prepare(input);
        if (input.editOfMessageUuid) await this.#prepareEdit(input, input.editOfMessageUuid);
      } catch (error) {
        const text = errorMessage(error, "TEAM_AGENT_PREPARE_FAILED");
        this.#tellEnd({ sessionId, source, startedAt, outcome: { status: "failed", error: text } });
        reportFailedPreparation(page, input, text);
        if (input.editOfMessageUuid) throw error;
        return;
      }
      const route = streams.claim(sessionId, page);
      this.#beginWork(sessions.getAgentSessionMeta(sessionId), input);
      await this.#run(prepared, start, route, {
        source,
        servedMessageId: input.queueMessageId ?? (input.resumePending ? input.userMessageUuid : undefined),
        announce: ({ startedAt, runGeneration }) =>
          events.emit(sessionId, eventPayload({ type: "run_started", startedAt, runGeneration })),
      });
    });
  }

  runHeadless(
    { runGeneration: _, ...input }: AgentSendMessageInput,
    callbacks: HeadlessRunCallbacks,
    extensions: RunExtensions,
    start: SessionStart,
  ): Promise<void> {
    return this.#hold(start, async () => {
      const { sessions, events, streams } = this.#needs;
      const { sessionId, startedAt } = input;
      const { source = "bridge", originSessionId } = callbacks;
      let prepared: Prepared;
      try {
        prepared = await this.#prepare(input);
      } catch (error) {
        const outcome = { status: "failed", error: errorMessage(error, "TEAM_AGENT_PREPARE_FAILED") } as const;
        quietly("onError", () => callbacks.onError(outcome.error));
        quietly("onComplete", () => callbacks.onComplete(undefined, outcome));
        this.#tellEnd({ sessionId, source, startedAt, outcome });
        return;
      }
      const caller: Caller = {
        source,
        headless: callbacks,
        announce: (run) => {
          const session = sessions.getAgentSessionMeta(sessionId);
          const event: VelmoraEvent = {
            type: "external_run_started",
            source,
            sessionId,
            title: session?.title,
            workspaceId: session?.workspaceId ?? input.workspaceId,
            modelId: prepared.input.modelId,
            ...run,
            session: session && toSessionView(session),
          };
          events.emit(sessionId, eventPayload(event));
        },
      };
      const page = streams.targetFor(originSessionId);
      await this.#run(prepared, start, page && streams.claim(sessionId, page), caller, extensions);
    });
  }

  #tellEnd(run: EndedRun): void {
    for (const listener of this.#endListeners) quietly("onRunEnded", () => listener(run));
  }

  /** Nothing of the session is read before everything that came earlier is over. */
  #hold(start: SessionStart, work: () => Promise<void>): Promise<void> {
    return withAgentDataScope(async () => {
      start.begin();
      try {
        await start.ready;
        await work();
      } finally {
        start.end();
      }
    });
  }

  async #prepare(input: AgentSendMessageInput): Promise<Prepared> {
    const { sessions, resolveProjectStatus, resolveTeamRuntime } = this.#needs;
    const workspace = input.workspaceId ? getAgentWorkspace(input.workspaceId) : undefined;
    await assertProjectWorkspaceExecutionAllowed(workspace, resolveProjectStatus);
    const session = sessions.getAgentSessionMeta(input.sessionId);
    const teamRuntime = await resolveTeamAgentRuntime(session, resolveTeamRuntime);
    if (teamRuntime) return { input: toTeamAgentInput(input, teamRuntime), teamRuntime };
    const offered = await findOfferedModel(input);
    if (session && offered !== input) {
      const { channelId, modelId } = offered;
      sessions.updateAgentSessionMeta(session.id, { channelId, modelId });
    }
    return { input: offered };
  }

  async #prepareEdit(input: AgentSendMessageInput, messageUuid: string): Promise<void> {
    if (input.triggeredBy || input.resumePending || this.#needs.orchestrator.isActive(input.sessionId)) {
      throw new Error("运行中或后台任务不能编辑历史消息");
    }
    await this.#needs.sessions.prepareEditedAgentMessage(input.sessionId, messageUuid);
  }

  /** A person works in the session now, whoever created it. */
  #beginWork(session: AgentSessionMeta | undefined, { triggeredBy }: AgentSendMessageInput): void {
    if (!session) return;
    const graduates = triggeredBy !== "automation" && session.sourceAutomationId && !session.automationGraduated;
    quietly("更新会话状态", () => {
      if (session.completedButUnconfirmed !== false || session.archived || graduates) {
        this.#needs.sessions.updateAgentSessionMeta(session.id, {
          completedButUnconfirmed: false,
          ...(graduates && { automationGraduated: true }),
        });
      }
      if (graduates) this.#needs.events.emit(session.id, eventPayload({ type: "automation_graduated" }));
    });
  }

  async #run(
    { input, teamRuntime }: Prepared,
    start: SessionStart,
    route: StreamRoute | undefined,
    caller: Caller,
    extensions: RunExtensions = {},
  ): Promise<void> {
    const { orchestrator, streams } = this.#needs;
    const { sessionId } = input;
    const end = new RunEnd(input, start, route, caller, this.#needs, (run) => this.#tellEnd(run));
    try {
      const callbacks = this.#createCallbacks(input, route, caller, end);
      const { piCustomTools: extraTools } = extensions;
      await orchestrator.sendMessage({
        input,
        stop: start.stop,
        pause: start.pause,
        callbacks,
        teamRuntime,
        extraTools,
      });
    } catch (error) {
      console.error(`[Agent 服务] ${caller.headless ? "runAgentHeadless" : "runAgent"} 未处理异常:`, error);
      const text = errorMessage(error, "未知错误");
      end.showError(text, input.runGeneration);
      end.complete(() => [], { startedAt: input.startedAt, runGeneration: input.runGeneration, errorText: text });
    } finally {
      streams.end(sessionId, route);
    }
  }

  #createCallbacks(
    input: AgentSendMessageInput,
    route: StreamRoute | undefined,
    caller: Caller,
    end: RunEnd,
  ): AgentRunCallbacks {
    const { services, events, streams } = this.#needs;
    const { sessionId, modelId, workspaceId } = input;
    const { source } = caller;
    return {
      onRunStarted(run) {
        const { startedAt, runGeneration, userMessageUuid } = run;
        const record = { startedAt, runGeneration, userMessageUuid, modelId, workspaceId, source };
        services.recordUsage("run.started", record, sessionId);
        caller.announce(run);
      },
      onError(error, details) {
        services.recordUsage("run.error", { error, ...details }, sessionId);
        end.showError(error, details.runGeneration ?? input.runGeneration);
      },
      onComplete: (readMessages, details) => end.complete(readMessages, details),
      onTitleUpdated(title) {
        quietly("onTitleUpdated", () => caller.headless?.onTitleUpdated?.(title));
        events.emit(sessionId, eventPayload({ type: "title_updated", title }));
        // A title often comes after the run; the page that showed the run still wants it.
        const target = streams.followerOf(sessionId) ?? route?.target;
        if (target?.alive()) target.send("agent:title-updated", { sessionId, title });
      },
    };
  }
}

/** The one completion of a start. */
class RunEnd {
  readonly #input: AgentSendMessageInput;
  readonly #start: SessionStart;
  readonly #route: StreamRoute | undefined;
  readonly #caller: Caller;
  readonly #needs: RunnerNeeds;
  readonly #tellEnd: RunEndListener;
  #errorText: string | undefined;
  #isComplete = false;

  constructor(
    input: AgentSendMessageInput,
    start: SessionStart,
    route: StreamRoute | undefined,
    caller: Caller,
    needs: RunnerNeeds,
    tellEnd: RunEndListener,
  ) {
    this.#input = input;
    this.#start = start;
    this.#route = route;
    this.#caller = caller;
    this.#needs = needs;
    this.#tellEnd = tellEnd;
  }

  showError(error: string, runGeneration: number | undefined): void {
    this.#errorText = error;
    const { sessionId } = this.#input;
    quietly("发送错误", () => {
      const payload = { sessionId, error, ...(runGeneration !== undefined && { runGeneration }) };
      this.#needs.streams.pageOf(sessionId, this.#route)?.send("agent:stream:error", payload);
    });
  }

  /** The order is fixed. A step that fails is logged, and the next ones still run. */
  complete(readMessages: () => SDKMessage[], { errorText = this.#errorText, ...details }: RunCompletionDetails): void {
    if (this.#isComplete) return;
    this.#isComplete = !details.backgroundTasksPending;
    const { services, events, queue } = this.#needs;
    const { sessionId } = this.#input;
    const { source, headless, servedMessageId } = this.#caller;
    const { stoppedByUser = false, startedAt, runGeneration, backgroundTasksPending } = details;
    const outcome = outcomeOf({ ...details, errorText });
    const steps: [string, () => void][] = [
      ["记录用量", () => services.recordUsage("run.finished", { ...details, source }, sessionId)],
      ["释放会话", () => this.#start.giveBack()],
      [
        "run_stopped",
        () => {
          if (stoppedByUser) events.emit(sessionId, eventPayload({ type: "run_stopped", startedAt, runGeneration }));
        },
      ],
      ["onError", () => outcome.status === "failed" && headless?.onError(outcome.error)],
      ["onComplete", () => headless?.onComplete(readMessages(), outcome)],
      ["onRunEnded", () => !backgroundTasksPending && this.#tellEnd({ sessionId, source, startedAt, outcome })],
      ["发送完成", () => this.#showCompletion(details, outcome.status === "failed")],
      [
        "队列",
        () => {
          if (!backgroundTasksPending) queue.onRunComplete(sessionId, servedMessageId, stoppedByUser);
        },
      ],
      ["结束", () => !backgroundTasksPending && this.#start.end()],
    ];
    for (const [name, step] of steps) quietly(name, step);
  }

  #showCompletion(details: Omit<RunCompletionDetails, "errorText">, hasFailed: boolean): void {
    const { streams, sessions } = this.#needs;
    const { sessionId, triggeredBy, runGeneration: known } = this.#input;
    const page = streams.pageOf(sessionId, this.#route);
    if (!page) return;
    const { stoppedByUser = false, runGeneration = known, ...others } = details;
    const session = sessions.getAgentSessionMeta(sessionId);
    const payload: AgentStreamCompletePayload = {
      sessionId,
      triggeredBy,
      stoppedByUser,
      ...others,
      ...(runGeneration !== undefined && { runGeneration }),
      ...(hasFailed && { hasFailed }),
      session: session && toSessionView(session),
    };
    streams.flush(sessionId);
    page.send("agent:stream:complete", payload);
  }
}

function outcomeOf({ stoppedByUser, resultSubtype, errorText }: RunCompletionDetails): RunOutcome {
  if (stoppedByUser) return { status: "stopped" };
  if (resultSubtype === "paused") return { status: "paused" };
  return errorText === undefined ? { status: "finished" } : { status: "failed", error: errorText };
}

function quietly(step: string, work: () => unknown): void {
  try {
    work();
  } catch (error) {
    console.error(`[Agent 服务] 运行收尾步骤失败 (${step}):`, error);
  }
}

function reportFailedPreparation(page: Page, { sessionId, startedAt }: AgentSendMessageInput, error: string): void {
  if (!page.alive()) return;
  page.send("agent:stream:error", { sessionId, error });
  page.send("agent:stream:complete", { sessionId, stoppedByUser: false, startedAt, hasFailed: true });
}

function eventPayload(event: VelmoraEvent) {
  return { kind: "velmora_event" as const, event };
}
