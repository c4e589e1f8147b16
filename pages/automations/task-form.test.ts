// Tests the form with the core's real request handlers and store.

import { createStore } from "jotai";
import { toast } from "sonner";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { automationHandlers } from "../../src/main/ipc/automation.ts";
import type { IpcContext } from "../../src/main/ipc/handlers.ts";
import { openAutomations, type TASK } from "../../src/main/lib/automations/test-automations.ts";
import {
  automationEditorAtom,
  automationsAtom,
  createDefaultAutomationDraft,
  editAutomationAtom,
} from "../state/automations.ts";
import { stubLocalStorage } from "../testing/fake-storage.ts";
import { withScheduleType } from "./automation-draft.ts";
import { formOf } from "./task-form.ts";

afterEach(() => vi.unstubAllGlobals());

vi.mock("sonner", () => ({ toast: { error: vi.fn(), info: vi.fn(), warning: vi.fn(), dismiss: vi.fn() } }));

function openEditor(stored?: Partial<typeof TASK>) {
  const core = openAutomations();
  const handlers = automationHandlers({ services: { automations: core.automations } } as IpcContext);
  const store = createStore();
  const refresh = () => store.set(automationsAtom, core.store.listAutomations());
  const gate = { open: Promise.resolve() };
  stubLocalStorage();
  const ask = (name: "automation:create" | "automation:update") => async (input: never) => {
    await gate.open;
    const task = handlers[name](undefined as never, input);
    refresh();
    return task;
  };
  vi.stubGlobal("pageBridge", {
    createAutomation: ask("automation:create"),
    updateAutomation: ask("automation:update"),
  });
  if (stored) store.set(editAutomationAtom, core.task(core.create(stored)));
  else store.set(automationEditorAtom, { open: true, draft: { ...createDefaultAutomationDraft(), name: "晨报 " } });
  refresh();
  const shown = () => formOf(store, store.get(automationEditorAtom).draft!);
  /** As the editor does. Returns what happens when it closes. */
  const show = (form = shown()) => {
    const ends = [form.followTasks(), form.text.subscribe(() => {})];
    return () => {
      for (const end of ends) end();
    };
  };
  return {
    core,
    store,
    gate,
    refresh,
    shown,
    form: shown(),
    show,
    hide: show(),
    tasks: () => core.store.listAutomations(),
  };
}

test("typing while the task is being created, and opening another view, result in one task with the latest text", async () => {
  const { gate, form, hide, shown, tasks } = openEditor();
  const { promise, resolve } = Promise.withResolvers<void>();
  gate.open = promise;
  form.change({ prompt: "一" });
  void form.save();
  await Promise.resolve();
  form.change({ prompt: "一二 " });
  hide();
  resolve();
  await expect.poll(tasks).toMatchObject([{ prompt: "一二", active: false }]);
  expect(shown().draft).toMatchObject({ id: tasks()[0]!.id, name: "晨报 ", prompt: "一二 " });
  shown().change({ channelId: "c1", workspaceId: "w1" });
  await shown().save();
  expect(tasks()).toMatchObject([{ active: true }]);
});

test.each([true, false])(
  "a completed task stays switched off when the person continues typing (page told: %s)",
  async (isTold) => {
    const { core, form, refresh, tasks } = openEditor({ scheduleType: "once", scheduledAt: 1 });
    await core.run(form.draft.id!);
    if (isTold) refresh();
    expect(form.draft.active).toBe(!isTold);
    form.change({ prompt: "改了" });
    await form.save();
    expect([form.draft, ...tasks()]).toMatchObject(Array(2).fill({ prompt: "改了", active: false }));
    form.change({ active: true });
    await form.save();
    expect(tasks()).toMatchObject([{ active: true, runCount: 0 }]);
  },
);

test("changes in the form are saved, and a failed save doesn't lose them", async () => {
  const { form, tasks } = openEditor({ maxRuns: 3 });
  form.change({ intervalMinutes: 1.5, maxRuns: undefined });
  expect([await form.save(), form.text.getState().status]).toEqual([undefined, "error"]);
  form.change(withScheduleType(form.draft, "weekly"));
  await form.save();
  expect(tasks()).toMatchObject([{ scheduleType: "weekly", timeOfDay: "09:00", dayOfWeek: 1, maxRuns: undefined }]);
});

test("a stored task keeps its text if the form's is emptied, and everything else is saved", async () => {
  const { core, form, refresh, tasks } = openEditor({ prompt: "旧" });
  form.write("");
  form.change({ intervalMinutes: 20 });
  await form.save();
  refresh();
  expect([form.draft.prompt, form.text.isTyped]).toEqual(["", false]);
  expect(tasks()).toMatchObject([{ prompt: "旧", intervalMinutes: 20, active: true }]);
  form.change({ active: false });
  await form.save();
  expect(tasks()).toMatchObject([{ prompt: "旧", active: false }]);
  core.store.updateAutomation({ id: form.draft.id!, prompt: "代理写的" });
  refresh();
  expect(form.draft.prompt).toBe("代理写的");
});

test("a text that couldn't be saved is restored when the editor opens again, and is compared with changes by an agent", async () => {
  const { core, store, gate, form, show, hide, refresh, shown, tasks } = openEditor({ prompt: "旧" });
  const { id } = tasks()[0]!;
  gate.open = Promise.reject(new Error("磁盘已满"));
  form.change({ prompt: "我的" });
  hide();
  await expect.poll(() => vi.mocked(toast.info).mock.calls).toHaveLength(1);
  gate.open = Promise.resolve();

  core.store.updateAutomation({ id, prompt: "代理写的", maxRuns: 5 });
  refresh();
  store.set(editAutomationAtom, tasks()[0]!);
  onTestFinished(show());
  await shown().save();
  expect([shown().draft, tasks()[0]]).toMatchObject([{ prompt: "我的" }, { prompt: "代理写的" }]);
  const question = vi.mocked(toast.warning).mock.lastCall![1] as Record<string, { onClick(): void }>;
  question.action!.onClick();
  await expect.poll(tasks).toMatchObject([{ prompt: "我的", maxRuns: 5 }]);
});

test.each(["action", "cancel"])("the text of a task that was deleted elsewhere can be kept (%s)", async (choice) => {
  const { core, store, form, refresh, tasks } = openEditor({ prompt: "旧" });
  form.write("我的");
  core.store.deleteAutomation(tasks()[0]!.id);
  refresh();
  await form.save();
  const question = vi.mocked(toast.warning).mock.lastCall!;
  expect(question[0]).toContain("被移走或删除了");
  (question[1] as Record<string, { onClick(): void }>)[choice]!.onClick();
  const isKept = choice === "action";
  await expect.poll(() => tasks().map(({ prompt }) => prompt)).toEqual(isKept ? ["我的"] : []);
  expect(store.get(automationEditorAtom).open).toBe(isKept);
});

test("the form of a task that was deleted elsewhere closes if nothing was changed in it", () => {
  const { core, store, refresh, tasks } = openEditor({ prompt: "旧" });
  core.store.deleteAutomation(tasks()[0]!.id);
  refresh();
  expect(store.get(automationEditorAtom).open).toBe(false);
});
