import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { automationHandlers } from "../../ipc/automation.ts";
import type { IpcContext } from "../../ipc/handlers.ts";
import { getAutomationsPath } from "../storage/config-paths.ts";
import { fsError, injectFault } from "../storage/test-fs-fault.ts";
import { AutomationStore } from "./automation-store.ts";
import type { Automations } from "./automations.ts";
import { DAY, MINUTE, openAutomations, TASK } from "./test-automations.ts";

const stored = () => JSON.parse(readFileSync(getAutomationsPath(), "utf8"));

test("a task completes at its limit, and starts afresh when it is switched on", () => {
  const { store, seen, create, task } = openAutomations();
  const id = create({ maxRuns: 2 });
  const record = (status: "success" | "error" | "skipped") => store.appendRun(id, { runAt: 1, sessionId: "", status });
  seen.now += MINUTE;
  expect(record("error")).toMatchObject({ active: true, consecutiveFailures: 1, nextRunAt: seen.now + 10 * MINUTE });
  for (let skips = 0; skips < 25; skips++) record("skipped");
  expect(task(id)).toMatchObject({ runCount: 1, consecutiveFailures: 0, runHistory: { length: 20 } });
  expect(record("success")).toMatchObject({ active: false, completedAt: seen.now });
  expect(store.updateAutomation({ id, active: true })).toMatchObject({ runCount: 0, completedAt: undefined });
  store.updateAutomation({ id, maxRuns: null });
  expect(stored().automations[0]).not.toHaveProperty("maxRuns");
});

test("a single run that is tried before its time still comes", () => {
  const { store, seen, create } = openAutomations();
  const scheduledAt = seen.now + MINUTE;
  const id = create({ scheduleType: "once", scheduledAt });
  const record = (runAt: number) => store.appendRun(id, { runAt, sessionId: "", status: "success" });
  expect(record(seen.now)).toMatchObject({ active: true, nextRunAt: scheduledAt });
  expect(record(scheduledAt)).toMatchObject({ active: false, completedAt: seen.now });
});

test("a trial that lasts beyond the planned time doesn't stand for the planned run", () => {
  const { store, seen, create, task } = openAutomations();
  const id = create({ scheduleType: "daily", timeOfDay: "10:05" });
  const planned = task(id).nextRunAt!;
  const run = { runAt: seen.now, sessionId: "s", status: "success", isTrial: true } as const;
  seen.now = planned + MINUTE;
  expect(store.appendRun(id, run)).toMatchObject({ nextRunAt: planned });
  expect(store.appendRun(id, { ...run, runAt: seen.now, isTrial: undefined })?.nextRunAt).toBeGreaterThan(seen.now);
});

test("nor does a run that the sleep of the computer has drawn out over the weekend", () => {
  const { store, seen, create } = openAutomations();
  const id = create({ scheduleType: "daily", timeOfDay: "18:00" });
  const runAt = new Date("2027-03-19T18:00").getTime();
  seen.now = runAt + 3 * DAY;
  const saturday = new Date("2027-03-20T18:00").getTime();
  expect(store.appendRun(id, { runAt, sessionId: "s", status: "success" })).toMatchObject({ nextRunAt: saturday });
});

test("a single run that fails doesn't complete its task", () => {
  const { store, seen, create } = openAutomations();
  const id = create({ scheduleType: "once", scheduledAt: seen.now });
  const run = { runAt: seen.now, sessionId: "s", status: "error" } as const;
  expect(store.appendRun(id, run)).toMatchObject({ active: false, completedAt: undefined });
});

test("a task without a workspace is paused, and an update that would switch it on changes nothing", () => {
  const { store, create, task } = openAutomations();
  const id = create();
  store.setLastSessionId(id, "s");
  expect(store.updateAutomation({ id, workspaceId: TASK.workspaceId })).toMatchObject({ lastSessionId: "s" });
  expect(store.updateAutomation({ id, workspaceId: "" })).toMatchObject({ active: false, lastSessionId: undefined });
  expect(() => store.updateAutomation({ id, name: "新名", active: true })).toThrow("启用定时任务前必须配置模型与项目");
  expect([task(id).name, stored().automations[0].name]).toEqual(["晨报", "晨报"]);
});

test.each([
  [1, { version: 2, automations: [{ sessionMode: "daily", permissionMode: "bypassPermissions" }] }],
  [3, { version: 3, automations: [{ sessionMode: "new", permissionMode: "auto" }] }],
])("a file of version %i", (version, expected) => {
  const { store } = openAutomations();
  const old = { ...TASK, id: "a", sessionMode: "new", permissionMode: "auto", runHistory: [] };
  writeFileSync(getAutomationsPath(), JSON.stringify({ version, automations: [old] }));
  expect(store.listAutomations()).toMatchObject(expected.automations);
  expect(stored()).toMatchObject(expected);
});

test.each(['{"automations":[{"name":"旧"}]}', '{"version":2,"tasks":"旧"}', '{"旧'])("%s is set aside", (text) => {
  const { create } = openAutomations();
  writeFileSync(getAutomationsPath(), text);
  create();
  const folder = dirname(getAutomationsPath());
  const aside = readdirSync(folder).find((name) => name.startsWith("automations.json.corrupt"))!;
  expect(readFileSync(join(folder, aside), "utf8")).toBe(text);
});

test("one bad task costs no other, and its text stays", () => {
  const id = openAutomations().create();
  const { version, automations } = stored();
  const text = JSON.stringify({ version, automations: [{ name: {} }, ...automations] });
  writeFileSync(getAutomationsPath(), text);
  const store = new AutomationStore(Date.now);
  const names = () => store.listAutomations().map(({ name }) => name);
  expect([names(), readFileSync(getAutomationsPath(), "utf8")]).toEqual([["晨报"], text]);
  store.updateAutomation({ id, name: "晚报" });
  const files = readdirSync(dirname(getAutomationsPath())).filter((name) =>
    name.startsWith("automations.json.corrupt"),
  );
  expect([names(), files.length]).toEqual([["晚报"], 1]);
});

test.each(["readFileSync", "writeFileSync"] as const)(
  "while %s fails, a change is refused and nothing is lost",
  (call) => {
    openAutomations().create();
    const store = new AutomationStore(Date.now);
    const end = injectFault(call, (...[path]: unknown[]) => {
      if (String(path).includes("automations.json")) throw fsError("EIO");
    });
    try {
      store.listAutomations();
      expect(() => store.createAutomation({ ...TASK, name: "第二" })).toThrow("写入定时任务索引失败");
    } finally {
      end();
    }
    expect(store.listAutomations()).toMatchObject([{ name: "晨报" }]);
  },
);

const TARGET = { type: "feishu", enabled: true, trigger: "always", botId: "b", chatId: "c" };

const serve = (automations: Automations) => automationHandlers({ services: { automations } } as IpcContext);

test.each<[object, string]>([
  [{ name: "" }, "name 必填"],
  [{ intervalMinutes: 0.5 }, "非法的 intervalMinutes: 0.5"],
  [{ timeOfDay: "24:00" }, "非法的 timeOfDay: 24:00"],
  [{ dayOfWeek: "1" }, "非法的 dayOfWeek: 1"],
  [{ permissionMode: "plan" }, "非法的 permissionMode: plan"],
  [{ scheduleType: "weekly", timeOfDay: "09:00" }, "scheduleType=weekly 时 dayOfWeek 必填"],
  [{ scheduleType: "daily" }, "scheduleType=daily/weekly/monthly 时 timeOfDay 必填"],
  [{ scheduleType: "once" }, "scheduleType=once 时 scheduledAt 必填"],
  [{ notificationTargets: Array(6).fill(TARGET) }, "notificationTargets 最多 5 个"],
  [{ notificationTargets: [{ ...TARGET, type: "dingtalk" }] }, "不支持的通知目标: dingtalk"],
  [{ notificationTargets: [{ ...TARGET, chatId: "" }] }, "notificationTargets.chatId 必填"],
])("a page's %j is refused", (fields, refusal) => {
  const { automations, store, changes } = openAutomations();
  expect(() => serve(automations)["automation:create"](undefined as never, { ...TASK, ...fields })).toThrow(refusal);
  expect([store.listAutomations(), changes()]).toEqual([[], 0]);
});

test("a page's update is completed by what is stored, and may name the retired runtime", () => {
  const { automations, create } = openAutomations();
  const id = create({ scheduleType: "weekly", timeOfDay: "09:00", dayOfWeek: 5, maxRuns: 3 });
  const update = (fields: object) => serve(automations)["automation:update"](undefined as never, { id, ...fields });
  expect(update({ timeOfDay: "17:00", dayOfWeek: undefined, maxRuns: null, agentRuntime: "claude" })).toMatchObject({
    nextRunAt: new Date("2027-03-19T17:00").getTime(),
    maxRuns: undefined,
    agentRuntime: "pi",
  });
  expect(() => update({ name: " " })).toThrow("name 不能为空");
  expect(update({ id: "unknown" })).toBeUndefined();
});
