// Plans that an agent submits for approval. The user approves the file that they have read: if it changes before they
// answer, the agent must submit it again.
import { randomUUID } from "node:crypto";
import type { AllowedPrompt, ExitPlanRequest } from "@velmora/shared/types/agent-session.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import type { ExitPlanService } from "../run/contracts.ts";
import { createPendingRequests } from "./pending-requests.ts";
import { resolvePlanDocument } from "./plan-files.ts";

export function createExitPlanService(onUnanswered: (request: ExitPlanRequest) => void): ExitPlanService {
  const pending = createPendingRequests<ExitPlanRequest, { planDirectory?: string }>(onUnanswered);
  return {
    async handleExitPlanMode(sessionId, toolInput, signal, send, { planDirectory } = {}) {
      const planDocument = resolvePlanDocument(toolInput.planFile, planDirectory);
      if (planDirectory && !planDocument) {
        return {
          behavior: "deny",
          message: "提交计划审批前必须提供当前会话 plan/ 目录内、大小不超过 1 MB 的 Markdown 计划文件",
        };
      }
      const request: ExitPlanRequest = {
        requestId: randomUUID(),
        sessionId,
        toolInput,
        allowedPrompts: readAllowedPrompts(toolInput.allowedPrompts),
        ...(planDocument && { planDocument }),
      };
      return pending.ask(request, { planDirectory }, signal, send);
    },

    respondToExitPlanMode({ requestId, action, feedback }) {
      const entry = pending.take(requestId);
      if (!entry) return null;
      const { request, context, settle } = entry;
      const { sessionId, toolInput } = request;
      if (action === "approve_bypass" && isCurrent(request, context.planDirectory)) {
        settle({ behavior: "allow", updatedInput: toolInput, targetMode: "bypassPermissions" });
        return { sessionId, targetMode: "bypassPermissions" };
      }
      const refusals: Partial<Record<string, string>> = {
        approve_bypass: "计划文档在审批期间已变更，请重新提交计划审批",
        deny: HALTED.planRefused,
        // Introduced by a sentence, since the person's words alone could be read as an approval.
        feedback: `${HALTED.planSentBack}${feedback ? `：${feedback}` : ""}\n仍在计划模式：先改计划文件，再调用 ExitPlanMode。`,
      };
      settle({ behavior: "deny", message: refusals[action] ?? "未知操作" });
      return { sessionId, targetMode: null };
    },

    getPendingRequests: pending.getPendingRequests,
    clearSessionPending: pending.clearSessionPending,
  };
}

function isCurrent({ planDocument: submitted }: ExitPlanRequest, planDirectory?: string): boolean {
  if (!submitted) return true;
  const current = resolvePlanDocument(submitted.filePath, planDirectory);
  return current?.filePath === submitted.filePath && current.contentHash === submitted.contentHash;
}

function readAllowedPrompts(value: unknown): AllowedPrompt[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((item) => {
    const { tool, prompt } = (item ?? {}) as Partial<Record<keyof AllowedPrompt, unknown>>;
    return typeof prompt === "string" && prompt ? [{ tool: typeof tool === "string" ? tool : "Bash", prompt }] : [];
  });
}
