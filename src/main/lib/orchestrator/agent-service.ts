// The one door through which agent runs are started, steered and stopped.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type {
  AgentEnqueueMessageInput,
  AgentQueueMessageInput,
  AgentSendMessageInput,
  AgentSessionSnapshot,
  AgentSubmitResult,
  GenerateAgentTitleInput,
  MoveQueuedMessageInput,
  RewindSessionResult,
} from "@velmora/shared/types/agent-session.ts";
import type { HostWindow, Page, Secrets } from "../../../host/host.ts";
import type {
  AgentEventBus,
  AgentService,
  HeadlessRunCallbacks,
  OfficialModelAuthorizer,
  RunEndListener,
  RunExtensions,
} from "../run/contracts.ts";
import type { RunServices } from "../run/run-needs.ts";
import { SessionStarts } from "../run/session-starts.ts";
import { resolveTeamAgentRuntime, type TeamAgentRuntimeResolver } from "../run/team-agent-runtime.ts";
import { readAgentQueue, writeAgentQueue } from "../run-queue/queue-file.ts";
import { AgentQueueCoordinator } from "../run-queue/run-queue.ts";
import { isStaleActiveQueueError } from "../run-queue/stale-queue-error.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import type { SessionTitles } from "../sessions/title-generation.ts";
import { isAgentMarketPreviewEnabled } from "../settings/settings-service.ts";
import { getAgentDataDir, withAgentDataScope, withoutAgentDataScope } from "../storage/config-paths.ts";
import { PageStreams } from "../streams/page-streams.ts";
import type { AgentOrchestrator } from "./orchestrator.ts";
import type { ProjectStatusResolver } from "./project-guard.ts";
import { rewindSession } from "./rewind-session.ts";
import { AgentRunner } from "./run-and-report.ts";
import { RunControl } from "./run-control.ts";

export interface AgentServiceNeeds {
  orchestrator: AgentOrchestrator;
  sessions: SessionStore;
  titles: SessionTitles;
  events: AgentEventBus;
  services: RunServices;
  /** Encrypts the messages that wait. */
  secrets: Secrets;
  listWindows(): HostWindow[];
  setOfficialModelAuthorizer(authorize: OfficialModelAuthorizer): void;
  /** Hooks of the team edition. */
  resolveTeamRuntime?: TeamAgentRuntimeResolver;
  resolveProjectStatus?: ProjectStatusResolver;
}

export class RunningAgentService implements AgentService {
  readonly #needs: AgentServiceNeeds;
  readonly #streams: PageStreams;
  readonly #starts: SessionStarts;
  readonly #queue: AgentQueueCoordinator;
  readonly #runner: AgentRunner;
  readonly #control: RunControl;

  constructor(needs: AgentServiceNeeds) {
    this.#needs = needs;
    this.#streams = new PageStreams(needs.listWindows);
    this.#starts = new SessionStarts((sessionId) => this.#queue.onSessionAvailable(sessionId));
    this.#queue = this.#createQueue();
    const parts = { ...needs, streams: this.#streams, queue: this.#queue };
    this.#runner = new AgentRunner(parts);
    this.#control = new RunControl({ ...parts, starts: this.#starts, runner: this.#runner });
    needs.events.use((sessionId, payload, next) => {
      try {
        this.#streams.forward(sessionId, payload);
      } catch (error) {
        console.error(`[EventBus] wc.send 失败: sessionId=${sessionId}, payload.kind=${payload.kind}`, error);
      }
      const { message } = payload.kind === "sdk_message" ? payload : {};
      if (message?.type === "system" && message.subtype === "task_notification") {
        this.#queue.onSessionAvailable(sessionId);
      }
      next();
    });
  }

  // --- Runs ---

  onRunEnded(listener: RunEndListener): () => void {
    return this.#runner.onRunEnded(listener);
  }

  async runAgent({ runGeneration: _, ...input }: AgentSendMessageInput, page: Page): Promise<void> {
    await this.#runner.runForPage(input, page, this.#starts.reserve(input.sessionId));
  }

  async runAgentHeadless(
    input: AgentSendMessageInput,
    callbacks: HeadlessRunCallbacks,
    extensions: RunExtensions = {},
  ): Promise<void> {
    await this.#runner.runHeadless(input, callbacks, extensions, this.#starts.reserve(input.sessionId));
  }

  async stopAgent(sessionId: string): Promise<void> {
    await this.#control.stop(sessionId);
  }

  async stopAgentAndDrain(sessionId: string): Promise<void> {
    this.#needs.sessions.markAgentSessionDeleting(sessionId);
    await this.#control.stop(sessionId);
    await this.#starts.afterStop(sessionId);
  }

  pauseAgent(sessionId: string): Promise<void> {
    return this.#control.pause(sessionId);
  }

  resumeAgent(sessionId: string, page: Page): Promise<void> {
    return this.#control.resume(sessionId, page);
  }

  async suspendAllAgents(): Promise<void> {
    await Promise.all([this.#starts.pauseAll(), this.#needs.orchestrator.suspendAll()]);
  }

  stopAllAgents(): void {
    this.#queue.reset();
    this.#needs.orchestrator.stopAll();
  }

  // --- Further messages ---

  async queueAgentMessage(input: AgentQueueMessageInput): Promise<string> {
    const { sessions, orchestrator, resolveTeamRuntime } = this.#needs;
    return withAgentDataScope(async () => {
      const session = sessions.getAgentSessionMeta(input.sessionId);
      // Only a team session waits here, so that the messages of all others keep their order.
      if (!session?.teamAgentId) return orchestrator.queueMessage(input);
      await resolveTeamAgentRuntime(session, resolveTeamRuntime);
      const { mentionedSkills, mentionedMcpServers, mentionedSessionIds, mentionedAgentIds, ...plain } = input;
      return orchestrator.queueMessage(plain);
    });
  }

  async submitOrEnqueueAgentMessage(input: AgentEnqueueMessageInput, page: Page): Promise<AgentSubmitResult> {
    const { sessionId, queueMessageId: uuid, dispatch, mentionedAgentIds = [] } = input;
    this.#follow(sessionId, page);
    // A specialist works in a session of its own, and waits for nobody. Teams have none.
    const isForTeam = this.#needs.sessions.getAgentSessionMeta(sessionId)?.teamAgentId !== undefined;
    const isForSpecialist = mentionedAgentIds.length > 0 && !isForTeam && isAgentMarketPreviewEnabled();
    if ((dispatch === "now" || isForSpecialist) && this.isAgentSessionActive(sessionId)) {
      try {
        await this.queueAgentMessage({ ...input, uuid });
        return { disposition: "injected" };
      } catch (error) {
        if (!isStaleActiveQueueError(error)) throw error;
        console.warn(`[Agent 服务] 活跃通道已结束，转入 deferred queue: sessionId=${sessionId}`);
      }
    }
    return { disposition: this.#queue.enqueue(input) };
  }

  enqueueAgentQueuedMessage(input: AgentEnqueueMessageInput, page?: Page): void {
    if (page) this.#follow(input.sessionId, page);
    this.#queue.enqueue(input);
  }

  cancelAgentQueuedMessage(input: { sessionId: string; messageId: string }): boolean {
    return this.#queue.cancel(input);
  }

  moveAgentQueuedMessage(input: MoveQueuedMessageInput): boolean {
    return this.#queue.move(input);
  }

  listQueuedAgentMessages(sessionId: string) {
    return this.#queue.snapshot(sessionId);
  }

  clearAgentQueuedMessages(sessionId: string): void {
    this.#queue.clear(sessionId);
  }

  // --- What is going on ---

  isAgentSessionBusy(sessionId: string): boolean {
    const { sessions } = this.#needs;
    return (
      this.#starts.isBusy(sessionId) ||
      this.#queue.hasPending(sessionId) ||
      sessions.getAgentSessionMeta(sessionId)?.durablePending === true
    );
  }

  isAgentSessionActive(sessionId: string): boolean {
    return this.#needs.orchestrator.isActive(sessionId);
  }

  hasActiveAgentSessions(): boolean {
    return this.#needs.orchestrator.hasActiveSessions();
  }

  getLivePermissionMode(sessionId: string): VelmoraPermissionMode | undefined {
    return this.#needs.orchestrator.getLivePermissionMode(sessionId);
  }

  getLiveAgentSessionSDKMessages(sessionId: string) {
    return this.#needs.orchestrator.getLiveSessionMessages(sessionId);
  }

  listActiveAgentSessionSnapshots(): AgentSessionSnapshot[] {
    return this.#needs.orchestrator.listActiveSessionSnapshots();
  }

  followOrphanedAgentStreams(page: Page): AgentSessionSnapshot[] {
    return this.listActiveAgentSessionSnapshots().map((run) => {
      const { sessionId } = run;
      if (!this.#streams.followerOf(sessionId)) this.#streams.take(sessionId, page);
      // Pieces that still wait are in the messages already; behind them they would be written twice.
      this.#streams.flush(sessionId);
      const messages = this.getLiveAgentSessionSDKMessages(sessionId);
      return messages.length > 0 ? { ...run, messages } : run;
    });
  }

  setVisibleAgentSession(page: Page, sessionId: string | null): void {
    for (const run of this.listActiveAgentSessionSnapshots()) this.#streams.take(run.sessionId, page);
    this.#streams.setVisible(page, sessionId);
    if (sessionId !== null) this.#queue.onSessionAvailable(sessionId);
  }

  // --- Other operations on sessions ---

  generateAgentTitle(input: GenerateAgentTitleInput): Promise<string | null> {
    return this.#needs.titles.generateTitle(input);
  }

  async rewindAgentSession(sessionId: string, assistantMessageUuid: string): Promise<RewindSessionResult> {
    this.#refuseTeamSession(sessionId, "TEAM_AGENT_SESSION_REWIND_FORBIDDEN");
    return withAgentDataScope(async () => {
      await this.#starts.afterStop(sessionId);
      return rewindSession(sessionId, assistantMessageUuid, {
        ...this.#needs,
        // An interrupted run would bring back what was dropped.
        isRunning: (id) =>
          this.#starts.isReserved(id) || this.#needs.sessions.getAgentSessionMeta(id)?.durablePending === true,
        listActive: () => this.listActiveAgentSessionSnapshots().map((run) => run.sessionId),
      });
    });
  }

  async updateAgentPermissionMode(sessionId: string, mode: VelmoraPermissionMode): Promise<void> {
    this.#refuseTeamSession(sessionId, "TEAM_AGENT_SESSION_RUNTIME_LOCKED");
    await this.#needs.orchestrator.updateSessionPermissionMode(sessionId, mode);
  }

  setOfficialModelAuthorizer(authorize: OfficialModelAuthorizer): void {
    this.#needs.setOfficialModelAuthorizer(authorize);
  }

  #refuseTeamSession(sessionId: string, message: string): void {
    if (this.#needs.sessions.getAgentSessionMeta(sessionId)?.teamAgentId) throw new Error(message);
  }

  #follow(sessionId: string, page: Page): void {
    this.#streams.take(sessionId, page);
    this.#queue.onSessionAvailable(sessionId);
  }

  #createQueue(): AgentQueueCoordinator {
    const { orchestrator, sessions, secrets } = this.#needs;
    const isKnown = (sessionId: string) => sessions.getAgentSessionMeta(sessionId) !== undefined;
    return new AgentQueueCoordinator({
      isBusy: (sessionId) =>
        // A run that ends in another account's folder must not start messages there.
        getAgentDataDir() !== withoutAgentDataScope(getAgentDataDir) ||
        this.#starts.isReserved(sessionId) ||
        sessions.getAgentSessionMeta(sessionId)?.durablePending === true,
      isStopping: (sessionId) => this.#starts.isStopping(sessionId),
      getTargetPage: (sessionId) => this.#streams.targetFor(sessionId),
      reserveStart: (sessionId) => this.#starts.reserve(sessionId),
      reserveRunGeneration: (sessionId) => orchestrator.reserveRunGeneration(sessionId),
      sendStarted: (page, status) => page.send("agent:queued-message-status", status),
      startRun: (input, page, start) => {
        // The message carries the mode of the moment when it was written; the person may have chosen another since.
        const chosen = sessions.getAgentSessionMeta(input.sessionId)?.permissionMode;
        return this.#runner.runForPage(chosen ? { ...input, permissionModeOverride: chosen } : input, page, start);
      },
      isSaved: (sessionId, messageId) => sessions.hasUserMessage(sessionId, messageId),
      admittedMessageId: (sessionId) => {
        const session = sessions.getAgentSessionMeta(sessionId);
        return session?.durablePending ? session.durableInput?.userMessageUuid : undefined;
      },
      load: (sessionId) => (isKnown(sessionId) ? readAgentQueue(sessionId, secrets) : []),
      save: (sessionId, entries) => {
        if (isKnown(sessionId)) writeAgentQueue(sessionId, entries, secrets);
      },
    });
  }
}
