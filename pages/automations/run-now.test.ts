import type { Automation } from "@velmora/shared/types/automation.ts";
import { toast } from "sonner";
import { expect, onTestFinished, test, vi } from "vitest";
import { automationHandlers } from "../../src/main/ipc/automation.ts";
import type { IpcContext } from "../../src/main/ipc/handlers.ts";
import { openAutomations } from "../../src/main/lib/automations/test-automations.ts";
import { until } from "../../src/main/lib/orchestrator/test-agent-services.ts";
import { workUntilStopped } from "../../src/main/lib/orchestrator/test-scripted-adapter.ts";
import { noteOnRun, runTaskNow } from "./run-now.ts";

vi.mock("sonner", () => ({ toast: { success: vi.fn(() => "notice"), info: vi.fn(), dismiss: vi.fn() } }));

test("a task that is still running isn't reported as started again, and deleting it doesn't report the run as stopped", async () => {
  const { automations, create, task, world } = openAutomations(workUntilStopped());
  const handlers = automationHandlers({ services: { automations } } as IpcContext);
  vi.stubGlobal("pageBridge", {
    runAutomationNow: (id: string) => handlers["automation:run-now"](undefined as never, id),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const id = create();
  const run = () => runTaskNow("已开始运行", async () => id);
  const first = run();
  await until(() => world.adapter.queries.length === 1);
  const [told] = world.page.sentOn("automation:changed").at(-1) as [Automation[]];
  expect(noteOnRun(told[0]!).description).toContain("会继续做完");
  await run();
  expect(toast.info).toHaveBeenCalledExactlyOnceWith("这次没有运行", { id: "notice", description: "上一轮尚未结束" });
  await Promise.all([world.agent.stopAgent(task(id).lastSessionId!), first]);
  expect(toast.info).toHaveBeenCalledOnce();

  automations.store.deleteAutomations((stored) => stored.id === id);
  await expect(run()).rejects.toThrow();
  expect(toast.dismiss).toHaveBeenCalledExactlyOnceWith("notice");
});
