// Approvals of single tool calls: the run asks, a page, the phone or a parent agent answers.
import { randomUUID } from "node:crypto";
import type { PermissionRequest } from "@velmora/shared/types/agent-session.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import type { ApprovalOptions, PermissionService } from "../run/contracts.ts";
import { createPendingRequests } from "./pending-requests.ts";
import { isDangerous } from "./tool-policies.ts";

const MAX_DESCRIBED_COMMAND = 200;

/**
 * How a call is described to the user: `lead` and the most important member of its input, or `without` if that is
 * missing.
 */
const DESCRIPTIONS: Partial<Record<string, { member: string; lead: string; without: string; limit?: number }>> = {
  Bash: { member: "command", lead: "执行命令: ", without: "执行 Bash 命令", limit: MAX_DESCRIBED_COMMAND },
  PowerShell: {
    member: "command",
    lead: "执行 PowerShell 命令: ",
    without: "执行 PowerShell 命令",
    limit: MAX_DESCRIBED_COMMAND,
  },
  Write: { member: "file_path", lead: "写入文件: ", without: "写入文件" },
  Edit: { member: "file_path", lead: "编辑文件: ", without: "编辑文件" },
  NotebookEdit: { member: "notebook_path", lead: "编辑 Notebook: ", without: "编辑 Notebook" },
  Task: { member: "description", lead: "启动子任务: ", without: "启动子任务" },
  REPL: { member: "description", lead: "执行 REPL: ", without: "执行 REPL 代码" },
  Workflow: { member: "name", lead: "运行工作流: ", without: "运行工作流" },
  ScheduleWakeup: { member: "reason", lead: "安排唤醒: ", without: "安排唤醒" },
  Monitor: { member: "description", lead: "启动监控任务: ", without: "启动监控任务" },
  PushNotification: { member: "message", lead: "发送通知: ", without: "发送通知" },
};

export function createPermissionService(onUnanswered: (request: PermissionRequest) => void): PermissionService {
  const pending = createPendingRequests<PermissionRequest, undefined>(onUnanswered);
  return {
    requestSingleApproval: (sessionId, toolName, input, options, send) =>
      pending.ask(buildPermissionRequest(sessionId, toolName, input, options), undefined, options.signal, send),
    respondToPermission(requestId, behavior) {
      const entry = pending.take(requestId);
      if (!entry) return null;
      entry.settle(
        behavior === "allow"
          ? { behavior, updatedInput: entry.request.toolInput }
          : { behavior: "deny", message: HALTED.refused },
      );
      return entry.request.sessionId;
    },
    getPendingRequests: pending.getPendingRequests,
    clearSessionPending: pending.clearSessionPending,
  };
}

function buildPermissionRequest(
  sessionId: string,
  toolName: string,
  toolInput: Record<string, unknown>,
  options: ApprovalOptions,
): PermissionRequest {
  const isShell = toolName === "Bash" || toolName === "PowerShell";
  return {
    requestId: randomUUID(),
    sessionId,
    ...withValues({ toolUseId: options.toolUseID }),
    toolName,
    toolInput,
    description: buildDescription(toolName, toolInput),
    ...(isShell && typeof toolInput.command === "string" && { command: toolInput.command }),
    dangerLevel: isDangerous(toolName) ? "dangerous" : "normal",
    ...withValues({
      decisionReason: options.decisionReason,
      decisionReasonType: options.decisionReasonType,
      classifierApprovable: options.classifierApprovable,
      // Tools of MCP servers have no display name. Pages show their own name in a better form.
      sdkDisplayName: options.displayName === toolName ? undefined : options.displayName,
      sdkTitle: options.title,
      sdkDescription: options.description,
    }),
    allowAlways: false,
  };
}

function buildDescription(toolName: string, input: Record<string, unknown>): string {
  const rule = DESCRIPTIONS[toolName];
  if (!rule) return `使用工具: ${toolName}`;
  const value = input[rule.member];
  return typeof value === "string" ? rule.lead + headOf(value, rule.limit ?? value.length) : rule.without;
}

function withValues<Fields extends object>(fields: Fields): Partial<Fields> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>;
}
