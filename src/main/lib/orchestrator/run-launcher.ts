// Launches the run of a message, for a page or for a caller without one. Each run holds the session's start, and stays
// in the account's data folder in which it began.

import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentSendMessageInput, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { Page } from "../../../host/host.ts";
import { isUnattended } from "../approvals/tool-policies.ts";
import { findModelToBegin, refreshOfferedModels } from "../models/offered-model.ts";
import type { EndedRun, HeadlessRunCallbacks, RunEndListener, RunExtensions } from "../run/contracts.ts";
import type { SessionStart } from "../run/session-starts.ts";
import type { RunBinding } from "../run/team-edition.ts";
import type { RunQueue } from "../run-queue/run-queue.ts";
import { toSessionView } from "../sessions/session-view.ts";
import { withAgentDataScope } from "../storage/config-paths.ts";
import type { PageStreams } from "../streams/page-streams.ts";
import type { StreamRoute } from "../streams/stream-routes.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import type { ActiveRuns } from "./active-runs.ts";
import { quietly, type RunCaller, RunReporter } from "./run-reporter.ts";
import type { OrchestratorNeeds } from "./run-stages/order.ts";
import { runMessage } from "./run-stages/run-message.ts";

export interface RunLauncherNeeds extends OrchestratorNeeds {
  runs: ActiveRuns;
  streams: PageStreams;
  queue: RunQueue;
  tellChanges(): void;
}

interface Prepared {
  input: AgentSendMessageInput;
  binding: RunBinding;
}

export class RunLauncher {
  readonly #needs: RunLauncherNeeds;
  readonly #endListeners = new Set<RunEndListener>();

  constructor(needs: RunLauncherNeeds) {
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
        prepared = this.#chooseFirstModel(await this.#prepare(input));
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
        servedMessageId: input.queueMessageId,
        announce: ({ startedAt, runGeneration, workedMs }) =>
          events.tell(sessionId, { type: "run_started", startedAt, runGeneration, workedMs }),
      });
    });
  }

  runHeadless(
    { runGeneration: _, ...input }: AgentSendMessageInput,
    callbacks: HeadlessRunCallbacks,
    { piCustomTools }: RunExtensions,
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
      const caller: RunCaller = {
        source,
        headless: callbacks,
        announce: (run) => {
          const session = sessions.getAgentSessionMeta(sessionId);
          events.tell(sessionId, {
            type: "external_run_started",
            source,
            sessionId,
            title: session?.title,
            workspaceId: session?.workspaceId ?? input.workspaceId,
            modelId: prepared.input.modelId,
            ...run,
            session: session && toSessionView(session),
          });
        },
      };
      const page = streams.targetFor(originSessionId);
      await this.#run(prepared, start, page && streams.claim(sessionId, page), caller, piCustomTools);
    });
  }

  #tellEnd(run: EndedRun): void {
    for (const listener of this.#endListeners) quietly("onRunEnded", () => listener(run));
  }

  /**
   * Waits until all earlier starts and stops of the session are over, and only then does `work`, which reads its
   * records.
   */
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
    const { sessions, services } = this.#needs;
    const workspace = input.workspaceId ? getAgentWorkspace(input.workspaceId) : undefined;
    const session = sessions.getAgentSessionMeta(input.sessionId);
    const bound = await services.hooks.teams.bindRun(input, session, workspace);
    if (bound) return bound;
    await refreshOfferedModels();
    return { input, binding: {} };
  }

  /** The person may have entered another model after the session was opened. */
  #chooseFirstModel(prepared: Prepared): Prepared {
    const { sessions } = this.#needs;
    const { sessionId } = prepared.input;
    const input = findModelToBegin(prepared.input, () => sessions.getAgentSessionSDKMessages(sessionId).length === 0);
    if (input === prepared.input) return prepared;
    const { channelId, modelId } = input;
    sessions.updateAgentSessionMeta(sessionId, { channelId, modelId });
    return { ...prepared, input };
  }

  async #prepareEdit(input: AgentSendMessageInput, messageUuid: string): Promise<void> {
    if (input.triggeredBy || input.resumePending || this.#needs.runs.isActive(input.sessionId)) {
      throw new Error("运行中或后台任务不能编辑历史消息");
    }
    await this.#needs.sessions.prepareEditedAgentMessage(input.sessionId, messageUuid);
  }

  /**
   * Marks the session as in use: neither archived nor finished. If a person works in it, it also stops being a mere
   * result of a scheduled task.
   */
  #beginWork(session: AgentSessionMeta | undefined, { triggeredBy }: AgentSendMessageInput): void {
    if (!session) return;
    const graduates = !isUnattended(triggeredBy) && session.sourceAutomationId && !session.automationGraduated;
    quietly("更新会话状态", () => {
      if (session.completedButUnconfirmed !== false || session.archived || graduates) {
        this.#needs.sessions.updateAgentSessionMeta(session.id, {
          completedButUnconfirmed: false,
          ...(graduates && { automationGraduated: true }),
        });
      }
      if (graduates) this.#needs.events.tell(session.id, { type: "automation_graduated" });
    });
  }

  async #run(
    { input, binding }: Prepared,
    start: SessionStart,
    route: StreamRoute | undefined,
    caller: RunCaller,
    extraTools?: readonly CustomToolDefinition[],
  ): Promise<void> {
    const { queue, streams } = this.#needs;
    const { sessionId, resumePending, userMessageUuid } = input;
    const { stop, pause } = start;
    const tellEnd = (run: EndedRun) => this.#tellEnd(run);
    const reporter = new RunReporter(input, start, route, caller, { ...this.#needs, tellEnd });
    // The message may still be in the queue, which would send it again at the run's end.
    const resumedId = resumePending && userMessageUuid;
    if (resumedId) queue.resume(sessionId, resumedId);
    try {
      await runMessage({ input, stop, pause, reporter, binding, extraTools }, this.#needs, this.#needs.runs);
    } catch (error) {
      reporter.crashed(error);
    } finally {
      if (resumedId) queue.onRunComplete(sessionId, resumedId);
      streams.end(sessionId, route);
    }
  }
}

function reportFailedPreparation(page: Page, { sessionId, startedAt }: AgentSendMessageInput, error: string): void {
  if (!page.alive()) return;
  page.send("agent:stream:error", { sessionId, error });
  page.send("agent:stream:complete", { sessionId, stoppedByUser: false, startedAt, hasFailed: true });
}
