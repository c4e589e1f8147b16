// The runs in progress, and what can be done with one: stop, pause, add a message, switch its mode.
import { randomUUID } from "node:crypto";
import { VELMORA_PERMISSION_MODE_CONFIG, type VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentQueueMessageInput, AgentSessionSnapshot } from "@velmora/shared/types/agent-session.ts";
import { createUserMessage } from "@velmora/shared/utils/user-message.ts";
import type { ActiveRun } from "../run/active-run.ts";
import { SESSION_NOT_RUNNING } from "../run-queue/stale-queue-error.ts";
import { isAgentMarketPreviewEnabled } from "../settings/settings-service.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import { buildMessageText } from "./query/message-text.ts";
import type { OrchestratorNeeds } from "./run-stages/order.ts";

export class ActiveRuns {
  readonly #needs: OrchestratorNeeds;
  readonly #runs = new Map<string, ActiveRun>();
  readonly #lastGenerations = new Map<string, number>();

  constructor(needs: OrchestratorNeeds) {
    this.#needs = needs;
  }

  register(run: ActiveRun): void {
    this.#runs.set(run.sessionId, run);
  }

  isRegistered(run: ActiveRun): boolean {
    return this.#runs.get(run.sessionId) === run;
  }

  /** Removes the run, unless a later run of the session has taken its place. */
  release(run: ActiveRun): void {
    if (this.isRegistered(run)) this.#runs.delete(run.sessionId);
  }

  /** One higher than the session's last. */
  reserveRunGeneration(sessionId: string): number {
    const generation = (this.#lastGenerations.get(sessionId) ?? 0) + 1;
    this.#lastGenerations.set(sessionId, generation);
    return generation;
  }

  /** False as soon as the user has stopped the run, even if it is still ending. */
  isActive(sessionId: string): boolean {
    return this.#runs.get(sessionId)?.stop.aborted === false;
  }

  hasActiveSessions(): boolean {
    return this.listActiveSessionSnapshots().length > 0;
  }

  listActiveSessionSnapshots(): AgentSessionSnapshot[] {
    return [...this.#runs.values()]
      .filter((run) => !run.stop.aborted)
      .map(({ sessionId, startedAt, runGeneration, clock }) => {
        return { sessionId, startedAt, runGeneration, workedMs: clock?.elapsedMs() };
      });
  }

  getLivePermissionMode(sessionId: string): VelmoraPermissionMode | undefined {
    return this.isActive(sessionId) ? this.#runs.get(sessionId)?.permissionMode : undefined;
  }

  getLiveSessionMessages(sessionId: string): SDKMessage[] {
    return this.#runs.get(sessionId)?.liveMessages() ?? [];
  }

  /**
   * Ends the session's run and what its agent does in the browser. Its start must have been marked as stopped before.
   */
  async stop(sessionId: string): Promise<void> {
    const { adapter, services } = this.#needs;
    services.hooks.hideComputerUseOverlay(sessionId);
    services.hooks.cancelBrowserSession(sessionId);
    console.log(`[Agent 编排] 已中止会话: ${sessionId}`);
    await adapter.abort(sessionId);
  }

  /** Ends the run in such a way that it can be resumed. */
  async pause(sessionId: string): Promise<void> {
    this.#needs.services.hooks.hideComputerUseOverlay(sessionId);
    await this.#needs.adapter.pause(sessionId);
  }

  async suspendAll(): Promise<void> {
    this.#needs.services.hooks.hideComputerUseOverlay();
    await this.#needs.adapter.suspendAll();
  }

  /** Puts a message into the running turn. It is saved first, and taken back when the adapter refuses it. */
  async addMessage(input: AgentQueueMessageInput): Promise<string> {
    const { sessionId, userMessage, rawUserMessage, interrupt, mentionedSkills, mentionedAgentIds } = input;
    const { adapter, sessions, services } = this.#needs;
    const uuid = input.uuid || randomUUID();
    if (mentionedAgentIds?.length && isAgentMarketPreviewEnabled()) {
      await this.#startMentionedSpecialist(input, uuid);
      return uuid;
    }
    const session = sessions.getAgentSessionMeta(sessionId);
    const run = this.#runs.get(sessionId);
    if (!session || !run || run.stop.aborted) {
      throw new Error(`[Agent 编排] ${SESSION_NOT_RUNNING}: ${sessionId}`);
    }
    const workspace = session.workspaceId ? getAgentWorkspace(session.workspaceId) : undefined;
    const content = buildMessageText(userMessage, input, {
      session,
      workspaceSlug: workspace?.slug,
      collaborationAvailable: !session.parentSessionId,
      messageUuid: uuid,
      joinsRun: true,
      writtenAt: input.writtenAt,
      sessions,
      delegation: services.hooks.delegation,
    });
    // Saves what the agent has said so far, so that the transcript has it before the new message.
    run.save();
    const workedMs = interrupt ? run.clock?.elapsedMs() : undefined;
    const line = createUserMessage(rawUserMessage || userMessage, uuid, input.writtenAt);
    sessions.appendSDKMessages(sessionId, [
      { ...line, ...(workedMs !== undefined && { _interruptedAfterMs: workedMs }) },
    ]);
    run.join(uuid);
    try {
      await adapter.sendQueuedMessage(
        sessionId,
        {
          type: "user",
          message: { role: "user", content },
          parent_tool_use_id: null,
          priority: "now",
          uuid,
          session_id: sessionId,
        },
        { interrupt, skillMentions: mentionedSkills },
      );
    } catch (error) {
      this.#takeBack(sessionId, uuid, error);
      throw error;
    }
    run.clock?.takeOff(workedMs ?? 0);
    console.log(`[Agent 编排] 追加消息已注入: sessionId=${sessionId}, uuid=${uuid}, interrupt=${interrupt === true}`);
    return uuid;
  }

  /** Changes the mode of the run that is in progress or paused. The caller changes the mode in the session's record. */
  async updateSessionPermissionMode(sessionId: string, mode: VelmoraPermissionMode): Promise<void> {
    const run = this.#runs.get(sessionId);
    if (!run || run.stop.aborted) return this.#keepModeForResume(sessionId, mode);
    const active = mode === "plan";
    const event = { type: "plan_mode_changed", sessionId, active, source: "permission" } as const;
    const switched = this.switchMode(run, mode);
    this.#needs.events.tell(sessionId, event);
    await switched;
    console.log(`[Agent 编排] 运行中权限模式已切换: sessionId=${sessionId}, mode=${mode}`);
  }

  /** The record of an interrupted run keeps the mode too: a planning run must not come back able to write. */
  #keepModeForResume(sessionId: string, mode: VelmoraPermissionMode): void {
    const { sessions } = this.#needs;
    const { durableInput } = sessions.getAgentSessionMeta(sessionId) ?? {};
    if (durableInput)
      sessions.updateAgentSessionMeta(sessionId, { durableInput: { ...durableInput, permissionModeOverride: mode } });
  }

  /** Changes the mode for the rest of the run. */
  async switchMode(run: ActiveRun, mode: VelmoraPermissionMode): Promise<void> {
    const { adapter } = this.#needs;
    run.permissionMode = mode;
    try {
      this.#keepModeForResume(run.sessionId, mode);
      await adapter.setPermissionMode(run.sessionId, VELMORA_PERMISSION_MODE_CONFIG[mode].sdkMode);
    } catch (error) {
      // The new mode applies even so, because the core decides about tool calls by `run.permissionMode`.
      console.error("[Agent 编排] SDK 权限模式切换失败:", error);
    }
  }

  #takeBack(sessionId: string, uuid: string, cause: unknown): void {
    try {
      this.#needs.sessions.removeSDKMessageByUuid(sessionId, uuid);
    } catch (rollback) {
      throw new AggregateError([cause, rollback], "QUEUED_MESSAGE_DISPATCH_AND_ROLLBACK_FAILED");
    }
  }

  /** Starts the specialist in a session of its own, whether or not this session is running. */
  async #startMentionedSpecialist(input: AgentQueueMessageInput, uuid: string): Promise<void> {
    const { sessionId, userMessage, rawUserMessage, mentionedAgentIds = [] } = input;
    const { sessions, services, events } = this.#needs;
    const session = sessions.getAgentSessionMeta(sessionId);
    if (!session?.channelId) throw new Error("点名专员需要先选择模型");
    const rawMessage = rawUserMessage || userMessage;
    const line = createUserMessage(rawMessage, uuid);
    const child = await services.hooks.delegation.startMentionedSpecialist(session, {
      agentIds: mentionedAgentIds,
      messageUuid: uuid,
      message: userMessage,
      rawMessage,
      references: input,
      beforeStart: () => sessions.appendSDKMessages(sessionId, [line]),
    });
    events.emit(sessionId, { kind: "sdk_message", message: line });
    console.log(`[Agent 编排] 点名直接派出: ${child.id}`);
  }
}
