// The runs of workflows: which are in progress, and how they are listed, paused, resumed and cancelled. The engine is
// only loaded if there are runs, since most conversations have none.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { WorkflowControl, WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import type { AgentServices } from "../run/contracts.ts";
import { isMainAgent } from "../sessions/session-specialist.ts";
import { awayDisks } from "../storage/away-disks.ts";
import { isWorkflowId } from "./record-folder.ts";
import type { RunProgress } from "./run-progress.ts";
import { runStore, type StoredWorkflowRun } from "./run-store.ts";

const RECENT_RUNS = 30;
const PUSH_INTERVAL_MS = 100;
const REQUEST_EVENT = /^(permission|ask_user|exit_plan_mode)_(request|resolved)$/;

const TARGETS: Record<WorkflowControl, WorkflowRunView["status"][]> = {
  resume: ["paused"],
  pause: ["running", "waiting"],
  cancel: ["running", "waiting", "paused"],
};

const HOW_TO_GO_ON =
  "用户点「继续任务」或只回复「继续」，它就从那里接着运行。不要再请用户确认草案，也不要重做已交付的步骤。";
const AFTER_CANCEL = "它不能再继续。用户还需要结果时，重新准备一份草案，并沿用已有的成果。";

export interface LiveWorkflowRun {
  run: StoredWorkflowRun;
  controller: AbortController;
  progress: RunProgress;
  /** The ids of its step sessions. */
  children: Set<string>;
  /** Set before the program itself ends the run, so that the end of its steps doesn't count as their failure. */
  stopping: boolean;
  /** Resolves when the run is no longer in progress. */
  done: Promise<void>;
}

/** Ends the run. The engine then pauses its steps, or stops them if the reason is "user". */
export function abortRun(live: LiveWorkflowRun, reason: "interrupted" | "user"): void {
  live.stopping = true;
  live.controller.abort(reason);
}

/** When the person wrote the message before the newest one. */
function previousMessageAt(newestFirst: Iterable<SDKMessage>): number {
  let isEarlier = false;
  for (const message of newestFirst) {
    if (!isFromPerson(message)) continue;
    if (isEarlier) return message._createdAt ?? 0;
    isEarlier = true;
  }
  return 0;
}

/** Made once, at start. */
export class Workflows {
  readonly agents: AgentServices;
  /** Contains a run exactly as long as its driver is working. */
  readonly liveRuns = new Map<string, LiveWorkflowRun>();
  /**
   * Why a run was paused, by its id, if that isn't in its files, for instance because they can't be written. Kept until
   * the run is resumed.
   */
  readonly pauseReasons = new Map<string, string>();
  /** Present once there was a run to show. */
  #views?: typeof import("./run-view.ts");
  /** No run starts while this is true. */
  isHeld = false;
  /** For each session with a recent update, whether something has changed since. */
  readonly #recentlyPushed = new Map<string, boolean>();

  constructor(agents: AgentServices) {
    this.agents = agents;
    agents.events.on((sessionId, payload) => {
      if (payload.kind !== "velmora_event" || !REQUEST_EVENT.test(payload.event.type)) return;
      const live = this.#liveRunOfStep(sessionId);
      if (live) this.notifyChangedSoon(live.run.input.sessionId);
    });
  }

  // --- Runs ----------------------------------------------------------------------------------------------------------

  /** Newest first. Without a session, the latest runs of all conversations. */
  async list(sessionId?: string): Promise<WorkflowRunView[]> {
    // Older versions have kept the runs of deleted conversations.
    const isKept = ({ input }: StoredWorkflowRun) => this.agents.sessions.getAgentSessionMeta(input.sessionId);
    const list = () =>
      runStore
        .list(sessionId)
        .filter(isKept)
        .sort((a, b) => b.startedAt - a.startedAt);
    if (!this.#views && list().length === 0) return [];
    this.#views ??= await import("./run-view.ts");
    const { workflowView } = this.#views;
    await awayDisks.ask(list().map(({ cwd }) => cwd));
    // Listed again after the import, so that records and journals are read at the same moment.
    return list()
      .slice(0, sessionId === undefined ? RECENT_RUNS : undefined)
      .map((run) => workflowView(this, run));
  }

  async control(id: string, action: WorkflowControl): Promise<void> {
    await (await import("./run-control.ts")).controlWorkflow(this, id, action);
  }

  /** `childSessionIds` are the steps of all unfinished runs of the session. */
  async controlSession(sessionId: string, action: WorkflowControl) {
    const unfinished = (await this.list(sessionId)).filter(({ status }) => TARGETS.cancel.includes(status));
    const targets = unfinished.filter(({ status }) => TARGETS[action].includes(status));
    await Promise.all(targets.map(({ id }) => this.control(id, action)));
    return {
      controlled: targets.length > 0,
      childSessionIds: unfinished.flatMap(({ steps }) => steps.map((step) => step.sessionId)),
    };
  }

  /**
   * If a waiting step is resumed or cancelled on its own page, this is done to its whole run. Returns false if there is
   * no such run, and the step must be handled by itself.
   */
  async controlStep(stepSessionId: string, action: "resume" | "cancel"): Promise<boolean> {
    const step = this.agents.sessions.getAgentSessionMeta(stepSessionId);
    const { parentSessionId, sourceDelegationId = "" } = step ?? {};
    const [runId, actor] = sourceDelegationId.split("/");
    if (!parentSessionId || !actor || !isWorkflowId(runId)) return false;
    const live = this.liveRuns.get(runId);
    // A run in progress notices changes of its steps by itself. If it is just being paused, it can be resumed in a
    // moment.
    if (live && (action === "cancel" || !live.stopping)) return true;
    await live?.done;
    const run = (await this.list(parentSessionId)).find(({ id }) => id === runId);
    if (run?.status !== "paused") return false;
    await this.control(runId, action);
    return true;
  }

  /** Returns whether the session is a step of a run in progress. */
  async cancelForStep(stepSessionId: string): Promise<boolean> {
    const live = this.#liveRunOfStep(stepSessionId);
    if (live) await this.control(live.run.id, "cancel");
    return live !== undefined;
  }

  #liveRunOfStep(stepSessionId: string): LiveWorkflowRun | undefined {
    return [...this.liveRuns.values()].find(({ children }) => children.has(stepSessionId));
  }

  /** Pauses all runs, at quit and when the account signs out. Then no run starts until `isHeld` is false again. */
  interruptAll(): void {
    this.isHeld = true;
    for (const live of this.liveRuns.values()) abortRun(live, "interrupted");
  }

  /** The agent would otherwise believe that their drafts are still waiting to be started. */
  async tellUnfinished(sessionId: string): Promise<string> {
    if (runStore.list(sessionId).length === 0) return "";
    const since = previousMessageAt(this.agents.sessions.latestMessages(sessionId));
    const news = (await this.list(sessionId)).flatMap((run) => {
      const { name, phase, phases, status, completedSteps, completedAt = 0 } = run;
      const place = phases.length > 0 ? `，停在「${phase}」` : "";
      const state = `工作流「${name}」已经运行过${place}，${completedSteps} 个步骤已交付`;
      if (status === "paused") return `${state}。${HOW_TO_GO_ON}`;
      return status === "cancelled" && completedAt > since ? `${state}，之后被停止了。${AFTER_CANCEL}` : [];
    });
    return news.length > 0 ? ["<workflow_runs>", ...news, "</workflow_runs>"].join("\n") : "";
  }

  /** Called at start. */
  async handBackFinished(): Promise<void> {
    const open = runStore.list().filter(({ cancelled, continuedAt }) => !cancelled && continuedAt === undefined);
    if (open.length > 0) await (await import("./run-service.ts")).continueParentsAfterCrash(this, open);
  }

  // --- Their conversations -------------------------------------------------------------------------------------------

  /** Undefined unless the session is a person's own conversation with the main agent: only these have workflows. */
  mainConversation(sessionId: string) {
    const session = this.agents.sessions.getAgentSessionMeta(sessionId);
    return session && isMainAgent(session) ? session : undefined;
  }

  notifyChanged(sessionId: string): void {
    this.agents.tellWindows("workflow:changed", sessionId);
  }

  /** Tells the windows of a change. The first one is sent at once; those that follow closely are sent together. */
  notifyChangedSoon(sessionId: string): void {
    const isResting = this.#recentlyPushed.has(sessionId);
    this.#recentlyPushed.set(sessionId, isResting);
    if (isResting) return;
    this.notifyChanged(sessionId);
    setTimeout(() => {
      const hasChanged = this.#recentlyPushed.get(sessionId);
      this.#recentlyPushed.delete(sessionId);
      if (hasChanged) this.notifyChangedSoon(sessionId);
    }, PUSH_INTERVAL_MS).unref();
  }
}
