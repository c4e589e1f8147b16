// Opens a new conversation for a workflow from the library, because the library can't run workflows itself.
import type { SavedWorkflow } from "@velmora/shared/types/workflow.ts";
import { atom } from "jotai";
import { createSessionAtom } from "../conversation/create-session.ts";
import { pendingAutoSendAtom } from "../state/composer.ts";

export type WorkflowOpening = { goal: string } | { workflow: SavedWorkflow; purpose: "运行" | "调整" };

/** If this fails, the new conversation stays open. */
export const openWorkflowSessionAtom = atom(null, async (_get, set, opening: WorkflowOpening) => {
  const sessionId = await set(createSessionAtom);
  if (!sessionId) throw new Error("未能创建工作，请重试");
  const say = (message: string) => set(pendingAutoSendAtom, { sessionId, message });
  if ("goal" in opening) {
    const goal = opening.goal.replace(/[。.]+$/, "");
    say(`请为我创建一个可复用的工作流：${goal}。先准备可执行的工作流草案卡，列出需要的输入与分工，等我确认后再运行。`);
    return;
  }
  const { workflow, purpose } = opening;
  await pageBridge.updateAgentSessionTitle(sessionId, `${purpose} · ${workflow.name}`);
  await pageBridge.prepareSavedWorkflow(sessionId, workflow.id);
  if (purpose === "调整") {
    say(`请先查看当前工作流「${workflow.name}」的草案，向我询问想调整的内容。不要直接执行或覆盖保存的版本。`);
  }
});
