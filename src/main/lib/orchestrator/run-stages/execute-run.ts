// Runs the query of a checked message.
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isSessionNotFoundError } from "@velmora/shared/utils/errors/error-patterns.ts";
import { UNFINISHED_RUN } from "../../adapters/record/run-record.ts";
import { type ApprovalContext, createToolApproval } from "../../approvals/tool-approval.ts";
import { isUnattended } from "../../approvals/tool-policies.ts";
import { collectChanges } from "../../files/changed-files.ts";
import { buildRecoveryPrompt } from "../../prompts/session-context.ts";
import type { AgentQuery, CanUseTool } from "../../run/agent-adapter.ts";
import { startWorkClock } from "../../run/work-clock.ts";
import { NO_MEMORY } from "../../sessions/session-branches.ts";
import { resolveSessionSpecialist } from "../../sessions/session-specialist.ts";
import { awayDisks } from "../../storage/away-disks.ts";
import { getWorkspaceSkillsDir } from "../../storage/config-paths.ts";
import type { ActiveRuns } from "../active-runs.ts";
import { type AssembledQuery, assembleQuery } from "../query/assemble-query.ts";
import { isRemembered } from "../query/query-prompts.ts";
import { ensurePlanFolder } from "../query/working-folder.ts";
import { awaitFolders } from "./await-folders.ts";
import { RunEnding } from "./ending.ts";
import { type FollowContext, followQuery, publishMessage, type QueryResult } from "./follow-query.ts";
import { holdWhenEnding } from "./held-tools.ts";
import { abortInterruptedRun, changesNotePath, workTimePath } from "./interrupted-run.ts";
import type { OrchestratorNeeds, RunOrder } from "./order.ts";
import { createQueryReports } from "./query-reports.ts";
import { RunStoppedError } from "./stop.ts";

/** Rejects only when the query can't be put together; the run is released then, but nobody has been told of its end. */
export async function executeRun(order: RunOrder, needs: OrchestratorNeeds, runs: ActiveRuns): Promise<void> {
  const { run, input, message, channel, reporter } = order;
  const { sessionId, startedAt, runGeneration } = run;
  const context = createFollowContext(order, needs);
  const ending = new RunEnding(order, needs, runs, context);
  runs.register(run);
  run.clock = startWorkClock(workTimePath(sessionId), startedAt, input.resumePending);
  const origin = input.permissionModeOverride ? "（外部覆盖）" : "";
  console.log(`[Agent 编排] 权限模式: ${run.permissionMode}${origin}`);
  try {
    if (input.resumePending) reporter.began({ startedAt, runGeneration, workedMs: run.clock.elapsedMs() });
    if (run.permissionMode === "plan") announcePlanMode(order, needs);

    const assembled = await assembleQuery(order, needs).catch((error) => {
      if (error instanceof RunStoppedError) return undefined;
      throw error;
    });
    if (!assembled || ending.isGivenUp()) {
      ending.stopped();
      return;
    }
    run.changes = collectChanges(assembled.query.additionalDirectories ?? [], {
      family: order.session.rootSessionId ?? sessionId,
      notePath: changesNotePath(sessionId),
      tell: (files) => publishMessage(run.recordFiles(files), run, context.emit),
    });
    // Not awaited: the title may come after the run.
    void needs.titles.autoGenerateTitle(
      { sessionId, userMessage: message.text, channelId: channel.id, modelId: assembled.query.model ?? "" },
      (title) => reporter.titled(title),
    );

    let result: QueryResult;
    try {
      result = await follow(assembled, order, needs, runs, context);
      run.save();
    } catch (error) {
      await run.findChangedFiles();
      if (ending.isGivenUp()) {
        console.log(`[Agent 编排] 会话 ${sessionId} 已被用户中止`);
        ending.stopped();
      } else {
        ending.failed(error);
      }
      return;
    }
    await run.findChangedFiles();
    if (ending.isGivenUp()) ending.stopped(result);
    else ending.finished(result);
  } finally {
    ending.release();
  }
}

function createFollowContext(
  { run, input, channel, workspace }: RunOrder,
  { events }: OrchestratorNeeds,
): FollowContext {
  return {
    run,
    modelId: input.modelId,
    provider: channel.provider,
    skills: workspace
      ? { workspaceSlug: workspace.slug, workspaceSkillsRoot: getWorkspaceSkillsDir(workspace.slug) }
      : {},
    emit: (payload) => events.emit(run.sessionId, payload),
  };
}

function announcePlanMode({ run, workspace }: RunOrder, { events }: OrchestratorNeeds): void {
  const { sessionId } = run;
  const tell = (event: VelmoraEvent) => events.tell(sessionId, event);
  tell({ type: "enter_plan_mode", sessionId });
  tell({ type: "plan_mode_changed", sessionId, active: true, source: "initial" });
  ensurePlanFolder(workspace, sessionId);
}

/** Runs the query. If it fails for a reason that can be removed, removes that and runs it a second time. */
async function follow(
  assembled: AssembledQuery,
  order: RunOrder,
  needs: OrchestratorNeeds,
  runs: ActiveRuns,
  context: FollowContext,
): Promise<QueryResult> {
  const { stop } = order.run;
  const canUseTool = followCalls(createToolApproval(createApprovalContext(order, needs, runs, assembled)), order);
  const query: AgentQuery = {
    ...assembled.query,
    ...createQueryReports(order, needs, runs),
    ...holdWhenEnding({ canUseTool, customTools: assembled.query.customTools }, [stop, order.pause]),
    isUnattended: isUnattended(order.input.triggeredBy),
    // A specialist whom the person has named works for them.
    isDelegated: order.input.triggeredBy === "delegation" && !order.session.sourceMentionMessageUuid,
    async awaitFolder(path) {
      if (awayDisks.isAway(path) && !awayDisks.whileSilent(path)) return true;
      // The agent's process has already waited for as long as the core does before it tells.
      order.reporter.awaitsFolder(path);
      await awaitFolders([path], order);
      order.reporter.awaitsFolder();
      return false;
    },
  };
  const ask = (changes: Partial<AgentQuery> = {}) => {
    const beginsPaused = order.pause.aborted && { beginsPaused: true };
    return followQuery(needs.adapter.query({ ...query, ...changes, ...beginsPaused }), context);
  };
  try {
    return await ask();
  } catch (error) {
    const changes = stop.aborted ? undefined : await clearTheWay(error, assembled, order, needs);
    // If the user has stopped the run while `clearTheWay` was at work, the query must not be started again.
    if (!changes || stop.aborted) throw error;
    return ask(changes);
  }
}

/** Tells when a tool begins to work. When it has ended, its result says. */
function followCalls(canUseTool: CanUseTool, { run }: RunOrder): CanUseTool {
  return async (name, input, options) => {
    await run.changes?.ready;
    // The approval, and tools that work in the core, may look there.
    await awayDisks.ask(run.changes?.folders ?? []);
    const deciding = canUseTool(name, input, options);
    const decision = await (run.clock?.leaveOut(deciding) ?? deciding);
    if (decision.behavior === "allow") run.changes?.callBegan(options.toolUseID, targetOf(name, input));
    return decision;
  };
}

function targetOf(tool: string, { command, file_path, path }: Record<string, unknown>): string {
  return tool === "Read" ? "" : String(command ?? file_path ?? path ?? "");
}

/**
 * Removes the reason of the failure and returns what the second attempt must change. Undefined if that would fail too.
 */
async function clearTheWay(
  error: unknown,
  assembled: AssembledQuery,
  order: RunOrder,
  needs: OrchestratorNeeds,
): Promise<Partial<AgentQuery> | undefined> {
  const { sessions } = needs;
  const { sessionId } = order.run;
  if (errorMessage(error) === UNFINISHED_RUN) {
    // The record has an unfinished run that the session doesn't know of, for instance because the disk was full.
    console.warn(`[Agent 编排] 放弃未登记的中断任务: sessionId=${sessionId}`);
    await abortInterruptedRun(sessionId, sessions, order.message.uuid);
    return {};
  }
  if (!isSessionNotFoundError(String(error))) return undefined;
  console.warn(`[Agent 编排] 会话记忆已丢失，重新建立: sessionId=${sessionId}`);
  await abortInterruptedRun(sessionId, sessions);
  sessions.updateAgentSessionMeta(sessionId, NO_MEMORY);
  return withoutMemory(assembled, order, needs);
}

function withoutMemory(
  { query, contextualMessage, hint }: AssembledQuery,
  order: RunOrder,
  { sessions }: OrchestratorNeeds,
): Partial<AgentQuery> {
  const { input, run } = order;
  const fresh = { resumeSessionId: undefined, durableResume: undefined, persistedMessageUuids: undefined };
  if (query.compactRequest) return fresh;
  const uuid = query.initialUserMessageUuid ?? input.userMessageUuid;
  // A resumed run brings no message of its own, so the one that it was working on is sent again.
  const resumed = input.resumePending
    ? sessions.messagesSince(run.sessionId, uuid).find((message) => message.uuid === uuid)
    : undefined;
  const content = resumed?.type === "user" && Array.isArray(resumed.message.content) ? resumed.message.content : [];
  const text = isRemembered(order) ? `\n\n${input.userMessage}` : contentTexts(content).join("");
  return {
    ...fresh,
    initialUserMessageUuid: uuid,
    prompt: buildRecoveryPrompt(sessions, run.sessionId, contextualMessage + text, hint),
  };
}

function createApprovalContext(
  { run, input, workspace, session, binding }: RunOrder,
  { services, permissions, questions, plans, events }: OrchestratorNeeds,
  runs: ActiveRuns,
  { ownTools }: AssembledQuery,
): ApprovalContext {
  const { specialists } = services.hooks;
  const snapshot = workspace && resolveSessionSpecialist(session);
  return {
    run,
    triggeredBy: input.triggeredBy,
    workspaceSlug: workspace?.slug,
    ensurePlanFolder: () => ensurePlanFolder(workspace, run.sessionId),
    ownTools,
    specialist: snapshot && {
      name: snapshot.name,
      isToolAllowed: (toolName) => specialists.isSpecialistToolAllowed(snapshot, workspace!.slug, toolName),
    },
    binding,
    emit: (event) => events.tell(run.sessionId, event),
    switchMode: (mode) => runs.switchMode(run, mode),
    permissions: {
      ...permissions,
      requestSingleApproval(session, name, toolInput, options, send) {
        if (options.toolUseID) run.askedCalls.add(options.toolUseID);
        return permissions.requestSingleApproval(session, name, toolInput, options, send);
      },
    },
    questions,
    plans,
    writes: specialists,
  };
}
