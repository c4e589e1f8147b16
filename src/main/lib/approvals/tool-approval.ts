// Decides about every tool call of a run: it is allowed, refused with a reason that the model reads, or put to the
// user. The only modes are "bypassPermissions", which allows what no rule stops, and "plan", in which nothing may
// change.

import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { PermissionDecision } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentRunTrigger } from "@velmora/shared/types/agent-session.ts";
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import { WRITING_TOOLS } from "@velmora/shared/utils/command-safety.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import type { ActiveRun } from "../run/active-run.ts";
import type { CanUseTool } from "../run/agent-adapter.ts";
import type { ApprovalOptions, AskUserService, ExitPlanService, PermissionService } from "../run/contracts.ts";
import type { SpecialistServices, WritePreview, WritePreviewer } from "../run/run-needs.ts";
import { type RunBinding, TEAM_CLOUD_TOOLS } from "../run/team-edition.ts";
import { isSessionPlanMarkdownPath } from "./plan-files.ts";
import { refuseWritingCommand } from "./read-only-commands.ts";
import {
  isUnattended,
  planningDeletionPolicy,
  SKILL_LIBRARY_WRITE_TOOLS,
  SPECIALIST_MANAGEMENT_WRITE_TOOLS,
  validateToolInput,
} from "./tool-policies.ts";

export interface ApprovalContext {
  run: ActiveRun;
  triggeredBy: AgentRunTrigger | undefined;
  workspaceSlug: string | undefined;
  /** Creates the session's plan folder. Undefined if the session can have none, or if it can't be created. */
  ensurePlanFolder(): string | undefined;
  /** The names of the tools that the program gives to the run. Others with "mcp__" are those of the person's servers. */
  ownTools: ReadonlySet<string>;
  /** Present in a specialist's session, where the workspace's MCP servers can't be used. */
  specialist: { name: string; isToolAllowed(toolName: string): boolean } | undefined;
  binding: RunBinding;
  emit(event: VelmoraEvent): void;
  /** Changes the mode for the rest of the run. */
  switchMode(mode: VelmoraPermissionMode): Promise<void>;
  permissions: PermissionService;
  questions: AskUserService;
  plans: ExitPlanService;
  writes: SpecialistServices;
}

interface ToolCall {
  name: string;
  input: Record<string, unknown>;
  options: ApprovalOptions;
  /** The modes when the call was made. If they change later, that applies only to later calls. */
  mode: VelmoraPermissionMode;
  isPlanMode: boolean;
}

type Decision = PermissionDecision | Promise<PermissionDecision>;
/** Returns undefined if the rule doesn't apply to the call. */
type Rule = (call: ToolCall, context: ApprovalContext) => Decision | undefined;

const allow = ({ input }: ToolCall): PermissionDecision => ({ behavior: "allow", updatedInput: input });
const deny = (message: string): PermissionDecision => ({ behavior: "deny", message });

/** The first rule that applies decides. */
const RULES: readonly Rule[] = [
  memoryTools,
  boundRuns,
  serversOfOthers,
  requiredParameters,
  planModeWhileFree,
  exitPlanMode,
  enterPlanMode,
  questionsToTheUser,
  specialistWrites,
  skillLibraryWrites,
  visionRelay,
  browserUpload,
  browserTools,
  computerUse,
  planningDeletions,
  powerShell,
  planModeRules,
];

export function createToolApproval(context: ApprovalContext): CanUseTool {
  return async (name, input, options) => {
    const mode = context.run.permissionMode;
    const call: ToolCall = { name, input, options, mode, isPlanMode: mode === "plan" };
    for (const rule of RULES) {
      const decision = rule(call, context);
      if (decision) return decision;
    }
    return allow(call);
  };
}

function askUser({ name, options }: ToolCall, context: ApprovalContext, input: Record<string, unknown>): Decision {
  return context.permissions.requestSingleApproval(context.run.sessionId, name, input, options, (request) =>
    context.emit({ type: "permission_request", request }),
  );
}

// --- The rules, in their order ---------------------------------------------------------------------------------------

const MEMORY_TOOLS: readonly string[] = ["memory_search", "memory_write", "memory_update", "memory_delete"];

function memoryTools(call: ToolCall): Decision | undefined {
  return MEMORY_TOOLS.includes(call.name) ? allow(call) : undefined;
}

function boundRuns(call: ToolCall, { binding, workspaceSlug }: ApprovalContext) {
  return binding.judgeTool?.(call, workspaceSlug);
}

function serversOfOthers({ name }: ToolCall, { specialist }: ApprovalContext) {
  if (!specialist || specialist.isToolAllowed(name)) return undefined;
  return deny(`该连接没有开放给专员「${specialist.name}」。`);
}

function requiredParameters({ name, input, mode }: ToolCall) {
  const refusal = validateToolInput(name, input);
  if (refusal) console.warn(`[Agent 工具验证] 参数缺失: tool=${name}, mode=${mode}`);
  return refusal ?? undefined;
}

/**
 * Outside plan mode, the agent may plan as it likes. `unasked` makes the tool tell it that nobody was asked for
 * approval.
 */
function planModeWhileFree(call: ToolCall, { run, emit }: ApprovalContext) {
  const isEntering = call.name === "EnterPlanMode";
  if (call.mode !== "bypassPermissions" || (!isEntering && call.name !== "ExitPlanMode")) return undefined;
  run.isPlanning = isEntering;
  emit({ type: "plan_mode_changed", sessionId: run.sessionId, active: isEntering, source: "tool" });
  return allow({ ...call, input: { ...call.input, unasked: true } });
}

function exitPlanMode(call: ToolCall, context: ApprovalContext): Decision | undefined {
  return call.name === "ExitPlanMode" ? askForPlanApproval(call, context) : undefined;
}

async function askForPlanApproval({ input, options, mode }: ToolCall, context: ApprovalContext) {
  const { run, binding, emit } = context;
  const { sessionId } = run;
  const state = `signal.aborted=${options.signal?.aborted}, planModeEntered=${run.isPlanning}, mode=${mode}`;
  console.log(`[canUseTool] ExitPlanMode: ${state}`);
  const decision = await context.plans.handleExitPlanMode(
    sessionId,
    input,
    options.signal,
    (request) => emit({ type: "exit_plan_mode_request", request }),
    { planDirectory: context.ensurePlanFolder() },
  );
  // Whoever has refused a plan isn't offered its execution at the end of the run.
  if (decision.behavior === "deny" && decision.message === HALTED.planRefused) run.isPlanning = false;
  if (decision.behavior !== "allow" || !decision.targetMode) return decision;
  if ((binding.permissionMode ?? decision.targetMode) !== decision.targetMode) {
    return { ...decision, targetMode: undefined };
  }
  run.isPlanning = false;
  emit({ type: "plan_mode_changed", sessionId, active: false, source: "permission" });
  await context.switchMode("bypassPermissions");
  return decision;
}

function enterPlanMode(call: ToolCall, { run, emit, ensurePlanFolder }: ApprovalContext) {
  if (call.name !== "EnterPlanMode") return undefined;
  const { sessionId } = run;
  ensurePlanFolder();
  run.isPlanning = true;
  emit({ type: "plan_mode_changed", sessionId, active: true, source: "tool" });
  emit({ type: "enter_plan_mode", sessionId });
  return allow(call);
}

function questionsToTheUser({ name, input, options }: ToolCall, { run, questions, emit }: ApprovalContext) {
  if (name !== "AskUserQuestion") return undefined;
  return questions.handleAskUserQuestion(run.sessionId, input, options.signal, (request) =>
    emit({ type: "ask_user_request", request }),
  );
}

function specialistWrites(call: ToolCall, context: ApprovalContext) {
  if (!SPECIALIST_MANAGEMENT_WRITE_TOOLS.includes(call.name)) return undefined;
  return confirmWrite(call, context, context.writes.previewSpecialistWrite, {
    unattended: "定时任务和协作子 Agent 不能管理专员，请由用户在Velmora Agent 主对话里发起并确认。",
    planMode: "计划模式下不能创建、修改或删除专员，请在计划获批后执行。",
  });
}

function skillLibraryWrites(call: ToolCall, context: ApprovalContext) {
  if (!SKILL_LIBRARY_WRITE_TOOLS.includes(call.name)) return undefined;
  return confirmWrite(call, context, context.writes.previewSkillLibraryWrite, {
    unattended: "定时任务和协作子智能体不能管理技能库，请由用户在自己的工作里发起并确认。",
    planMode: "计划模式下不能新建、修改或启停技能库里的技能，请在计划获批后执行。",
  });
}

/** Asks the user to confirm exactly what will be written. The tool then gets the input that was shown. */
async function confirmWrite(
  call: ToolCall,
  context: ApprovalContext,
  preview: WritePreviewer,
  refusals: { unattended: string; planMode: string },
): Promise<PermissionDecision> {
  if (isUnattended(context.triggeredBy)) return deny(refusals.unattended);
  if (call.isPlanMode) return deny(refusals.planMode);
  let shown: WritePreview;
  try {
    shown = await preview(call.name.replace("mcp__collaboration__", ""), call.input, context.run.sessionId);
  } catch (error) {
    return deny(errorMessage(error));
  }
  const options = { ...call.options, title: shown.text, description: undefined };
  const answer = await askUser({ ...call, options }, context, { confirmation: shown.confirmation });
  if (answer.behavior === "allow") return { behavior: "allow", updatedInput: shown.pinnedInput };
  shown.discard?.();
  return answer;
}

function visionRelay({ name, isPlanMode }: ToolCall): Decision | undefined {
  if (name !== "VisionRelay") return undefined;
  if (isPlanMode) return deny("计划模式下不能将本地图片发送给视觉模型，请在计划获批后执行。");
  return { behavior: "allow" };
}

function browserUpload(call: ToolCall, context: ApprovalContext) {
  if (call.name !== "BrowserUpload") return undefined;
  if (call.isPlanMode) return deny("计划模式下不能选择网页上传文件，请在计划获批后执行。");
  if (isUnattended(context.triggeredBy)) {
    return deny("定时任务和协作子 Agent 不能向网页上传本地文件，请在用户主会话中发起并确认。");
  }
  // The tool asks the person itself, as soon as it knows which site wants the files.
  return allow(call);
}

const LOOKING_BROWSER_TOOLS: readonly string[] = [
  "BrowserObserve",
  "BrowserFind",
  "BrowserExtract",
  "BrowserScreenshot",
  "BrowserListTabs",
  "BrowserPreviewOpen",
];

function browserTools(call: ToolCall) {
  if (!call.name.startsWith("Browser")) return undefined;
  if (call.isPlanMode && call.name === "BrowserScreenshot" && call.input.path) {
    return deny("计划模式下不能保存截图。不传 path，就只是查看。");
  }
  if (!call.isPlanMode || LOOKING_BROWSER_TOOLS.includes(call.name)) return allow(call);
  return deny("计划模式下只能观察内置浏览器，请在计划获批后再进行网页交互。");
}

function computerUse(call: ToolCall, { ownTools }: ApprovalContext) {
  if (!call.name.startsWith("Computer") || !ownTools.has(call.name)) return undefined;
  if (!call.isPlanMode || call.name === "ComputerStop") return allow(call);
  return deny("计划模式下不执行电脑操作，请开始执行后再操作。");
}

function planningDeletions(call: ToolCall, context: ApprovalContext) {
  switch (planningDeletionPolicy(call.name, context.triggeredBy)) {
    case "unattended":
      return deny("定时任务和协作子 Agent 不能删除本地规划数据，请由用户主会话发起并确认。");
    case "allow":
      return allow(call);
    case "ask":
      return askUser(call, context, call.input);
    default:
      return undefined;
  }
}

function powerShell(call: ToolCall, context: ApprovalContext) {
  if (call.name !== "PowerShell") return undefined;
  if (call.isPlanMode) return deny("计划模式下不允许执行 PowerShell 命令，请在计划审批通过后再执行");
  return askUser(call, context, call.input);
}

// --- Plan mode -------------------------------------------------------------------------------------------------------

/**
 * The program's tools that may be used in plan mode, since they only look or delegate. Any other is refused. Those for
 * the browser and the desktop have rules of their own.
 */
const PLAN_MODE_TOOLS: ReadonlySet<string> = new Set([
  "submit_workflow_result",
  "mcp__workflow__prepare_workflow",
  "mcp__workflow__prepare_saved_workflow",
  "mcp__workflow__list_workflows",
  "mcp__workflow__get_runs",
  "mcp__automation__list_automations",
  "mcp__automation__get_automation",
  "mcp__collaboration__list_available_agent_models",
  "mcp__collaboration__list_specialists",
  "mcp__collaboration__list_specialist_options",
  "mcp__collaboration__list_library_skills",
  "mcp__collaboration__get_library_skill",
  "mcp__collaboration__delegate_agent",
  "mcp__collaboration__delegate_agents",
  "mcp__collaboration__wait_for_delegations",
  "mcp__collaboration__list_delegations",
  "mcp__collaboration__get_delegation_results",
  "mcp__collaboration__set_delegation_thinking_level",
  "mcp__collaboration__stop_delegation",
  "mcp__collaboration__stop_delegations",
  "mcp__collaboration__answer_delegation_question",
  "mcp__collaboration__continue_delegation",
  "mcp__velmora_video__get_video_status",
  "mcp__feishu_chat__fetch_group_chat_history",
  // They have rules of their own, too.
  ...TEAM_CLOUD_TOOLS,
  "Read",
  "Glob",
  "Grep",
  "LS",
  "WebSearch",
  "WebFetch",
  "TodoRead",
  "TodoWrite",
  "TaskOutput",
  "TaskCreate",
  "TaskUpdate",
  "TaskList",
  "TaskGet",
  "CompactContext",
  "ListMcpResourcesTool",
  "ReadMcpResourceTool",
]);

const PERSONAL_TODOS = "mcp__personal_todos__";
const PERSONAL_TODO_READERS: readonly string[] = [`${PERSONAL_TODOS}list_todos`, `${PERSONAL_TODOS}get_todo`];

const BACKGROUND_TOOLS: readonly string[] = [
  "REPL",
  "Workflow",
  "ScheduleWakeup",
  "Monitor",
  "PushNotification",
  "CronCreate",
  "CronDelete",
  "RemoteTrigger",
  // Refused in plan mode, because a scheduled task runs with full rights.
  "mcp__automation__create_automation",
  "mcp__automation__update_automation",
  "mcp__automation__delete_automation",
  "mcp__automation__run_automation_now",
];

const NO_WRITES = "计划模式下不允许执行写操作，请在计划审批通过后再执行";

function planModeRules(call: ToolCall, context: ApprovalContext): Decision | undefined {
  const { name, input } = call;
  if (!call.isPlanMode || PLAN_MODE_TOOLS.has(name)) return undefined;
  if (WRITING_TOOLS.includes(name)) {
    if (isPlanFile(String(input.file_path ?? ""), context)) return undefined;
    return deny("计划模式下只能在当前会话的 plan/ 目录中写入 Markdown 计划文档，请在计划审批通过后再修改其他文件");
  }
  if (name === "Bash") {
    const refusal = refuseWritingCommand(String(input.command ?? ""));
    return refusal === undefined ? undefined : deny(refusal);
  }
  if (name.startsWith(PERSONAL_TODOS)) {
    if (PERSONAL_TODO_READERS.includes(name)) return undefined;
    return deny("计划模式下只能查询云端个人待办，不能修改，请在计划审批通过后再执行");
  }
  if (BACKGROUND_TOOLS.includes(name)) {
    return deny("计划模式下不允许启动后台、定时、通知或脚本执行能力，请在计划审批通过后再执行");
  }
  return name.startsWith("mcp__") && !context.ownTools.has(name) ? undefined : deny(NO_WRITES);
}

/** Outside every workspace there is no plan folder, so any Markdown file may be a plan. */
function isPlanFile(path: string, { workspaceSlug, ensurePlanFolder }: ApprovalContext): boolean {
  if (workspaceSlug === undefined) return /\.md$/i.test(path);
  return isSessionPlanMarkdownPath(path, ensurePlanFolder());
}
