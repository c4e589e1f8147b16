// Stops, pauses and resumes the work of a session as a whole: its own run, the sessions to which it delegated tasks,
// its workflows, and a run that an earlier process left unfinished.
import type { AgentSendMessageInput, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { childrenOf } from "@velmora/shared/utils/session-tree.ts";
import { persistSDKMessages, STOP_MARK } from "../run/active-run.ts";
import type { RunServices } from "../run/run-needs.ts";
import type { SessionStart, SessionStarts } from "../run/session-starts.ts";
import type { RunQueue } from "../run-queue/run-queue.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import { withAgentDataScope } from "../storage/config-paths.ts";
import type { ActiveRuns } from "./active-runs.ts";
import type { RunLauncher } from "./run-launcher.ts";
import { abortInterruptedRun } from "./run-stages/interrupted-run.ts";

export interface SessionControlNeeds {
  runs: ActiveRuns;
  launcher: RunLauncher;
  sessions: SessionStore;
  starts: SessionStarts;
  queue: RunQueue;
  services: RunServices;
}

export class SessionControl {
  readonly #needs: SessionControlNeeds;

  constructor(needs: SessionControlNeeds) {
    this.#needs = needs;
  }

  stop(sessionId: string): Promise<void> {
    return withAgentDataScope(async () => {
      const { sessions, starts, services, queue } = this.#needs;
      queue.hold(sessionId);
      const { durablePending, sourceDelegationId } = sessions.getAgentSessionMeta(sessionId) ?? {};
      await starts.stop(sessionId, () => this.#stop(sessionId));
      // Must come after the session's own stop: the workflow stops its steps, this session among them, and would wait
      // for it.
      if (durablePending && sourceDelegationId) await services.hooks.workflows.controlStep(sessionId, "cancel");
    });
  }

  /** Every step is tried; the first failure is reported at the end. */
  async #stop(sessionId: string): Promise<void> {
    const { runs, sessions, starts, queue, services } = this.#needs;
    const failures: unknown[] = [];
    const attempt = async (step: () => unknown) => {
      try {
        await step();
      } catch (error) {
        failures.push(error);
      }
    };
    const session = sessions.getAgentSessionMeta(sessionId);
    const admittedMessageId = session?.durableInput?.userMessageUuid;
    const stopped = new Set<string>();
    const stopWhatItStarted = async () => {
      const children = this.#childrenOf(sessionId).filter(
        ({ id, durablePending }) => !stopped.has(id) && (durablePending || starts.isReserved(id)),
      );
      for (const { id } of children) stopped.add(id);
      await Promise.all([
        attempt(async () => {
          if (session && !session.parentSessionId) await services.hooks.workflows.controlSession(sessionId, "cancel");
        }),
        ...children.map((child) => attempt(() => this.stop(child.id))),
      ]);
    };

    await Promise.all([attempt(() => runs.stop(sessionId)), stopWhatItStarted()]);
    // Again, since a tool that was still running may have started another child or workflow meanwhile.
    await stopWhatItStarted();

    let isAborted = true;
    await attempt(async () => {
      const { durablePending, durableInput } = sessions.getAgentSessionMeta(sessionId) ?? {};
      if (!durablePending || durableInput?.untaken) return;
      isAborted = false;
      await abortInterruptedRun(sessionId, sessions);
      persistSDKMessages(sessions, sessionId, [STOP_MARK]);
      isAborted = true;
    });
    // If the interrupted run could not be given up, its message stays in the queue, and the next stop tries again.
    if (isAborted && admittedMessageId) queue.drop(sessionId, admittedMessageId);
    await attempt(() => {
      const now = sessions.getAgentSessionMeta(sessionId);
      if (!now) return;
      sessions.updateAgentSessionMeta(sessionId, {
        stoppedByUser: true,
        ...(isAborted && { durablePending: false, durableInput: undefined }),
        ...(now.sourceDelegationId && { delegationStatus: "cancelled" }),
      });
    });
    queue.onSessionAvailable(sessionId);
    if (failures.length > 0) throw failures[0];
  }

  async pause(sessionId: string): Promise<void> {
    await withAgentDataScope(async () => {
      const { runs, starts, services } = this.#needs;
      starts.pause(sessionId);
      const paused = new Set<string>();
      const pauseChildren = async () => {
        const children = this.#childrenOf(sessionId).filter(({ id }) => !paused.has(id));
        for (const { id } of children) paused.add(id);
        await Promise.all(children.map(({ id }) => this.pause(id)));
      };
      await services.hooks.workflows.controlSession(sessionId, "pause");
      await Promise.all([runs.pause(sessionId), pauseChildren()]);
      // Again, since a tool that was still running may have started another child meanwhile.
      await pauseChildren();
      await services.hooks.workflows.controlSession(sessionId, "pause");
    });
  }

  /**
   * Resolves when the resumed run is over, or at once when only children or workflows were resumed. `run` carries out
   * the session's own run for whoever has asked for it.
   */
  async resume(
    sessionId: string,
    run: (input: AgentSendMessageInput, start: SessionStart) => Promise<void>,
  ): Promise<void> {
    await withAgentDataScope(async () => {
      const { sessions, starts, services, queue } = this.#needs;
      await starts.afterStop(sessionId);
      const { delegation, workflows } = services.hooks;
      const session = sessions.getAgentSessionMeta(sessionId);
      if (session?.sourceDelegationId && session.parentSessionId) {
        if (await workflows.controlStep(sessionId, "resume")) return;
        await delegation.resumePendingDelegation(sessionId);
        return;
      }
      const { controlled, childSessionIds: steps } = await workflows.controlSession(sessionId, "resume");
      if (!session?.durablePending) {
        const children = this.#childrenOf(sessionId).filter(
          (child) => child.durablePending && !steps.includes(child.id),
        );
        await Promise.all(children.map((child) => delegation.resumePendingDelegation(child.id)));
        if (controlled || children.length > 0) return;
        throw new Error("这项工作没有可以继续的任务。");
      }

      const { durableInput } = session;
      const channelId = durableInput?.channelId ?? session.channelId;
      if (!channelId) throw new Error("请先配置任务使用的模型。");
      const start = starts.reserve(sessionId);
      queue.letGoOn(sessionId);
      // Not awaited: the session's own run can go on before its children do.
      delegation
        .resumePendingDelegations(sessionId, steps)
        .catch((error) => console.error(`[Agent 服务] 恢复子会话失败: sessionId=${sessionId}`, error));
      const input = {
        ...durableInput,
        sessionId,
        channelId,
        modelId: durableInput?.modelId ?? session.modelId,
        workspaceId: session.workspaceId,
        userMessage: "",
        resumePending: true,
      };
      await run(input, start);
    });
  }

  #childrenOf(sessionId: string): AgentSessionMeta[] {
    return childrenOf(this.#needs.sessions.listAgentSessions(), sessionId);
  }
}
