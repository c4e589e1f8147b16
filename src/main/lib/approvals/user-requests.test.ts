// Permission requests, questions and plan approvals live by the same rules.
import { getEventListeners } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ExitPlanRequest } from "@velmora/shared/types/agent-session.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { createAskUserService } from "./ask-user-service.ts";
import { createExitPlanService } from "./exit-plan-service.ts";
import { createPermissionService } from "./permission-service.ts";
import { isSessionPlanMarkdownPath } from "./plan-files.ts";

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));

function openFolder() {
  const folder = mkdtempSync(join(tmpdir(), "velmora-plan-"));
  return { folder, [Symbol.dispose]: () => rmSync(folder, { recursive: true }) };
}

/** One request of each service, ready to be ended in the same ways. */
function askAll(onUnanswered: (request: { requestId: string }) => void, signal?: AbortSignal) {
  const permissions = createPermissionService(onUnanswered);
  const questions = createAskUserService(onUnanswered);
  const plans = createExitPlanService(onUnanswered);
  const send = vi.fn();
  const decisions = Promise.all([
    permissions.requestSingleApproval("s1", "Bash", { command: "ls" }, { signal }, send),
    questions.handleAskUserQuestion("s1", { questions: [{ question: "Which?" }, null] }, signal, send),
    plans.handleExitPlanMode("s1", {}, signal, send),
  ]);
  return { services: [permissions, questions, plans], permissions, questions, plans, send, decisions };
}

test.each([
  ["the call is aborted", "操作已中止"],
  ["the run ends", "会话已结束"],
])("when %s, nothing waits any longer and the page is told", async (how, message) => {
  const onUnanswered = vi.fn();
  const abort = new AbortController();
  const { services, send, decisions } = askAll(onUnanswered, abort.signal);
  for (const service of services) service.clearSessionPending("s2");
  expect(services.flatMap<unknown>((service) => service.getPendingRequests())).toHaveLength(3);
  if (how === "the call is aborted") abort.abort();
  for (const service of services) service.clearSessionPending("s1");
  expect(await decisions).toEqual(Array(3).fill({ behavior: "deny", message }));
  expect(services.flatMap<unknown>((service) => service.getPendingRequests())).toEqual([]);
  expect(onUnanswered.mock.calls).toEqual(send.mock.calls);
});

test("a call that is aborted already asks nobody", async () => {
  const { send, decisions } = askAll(vi.fn(), AbortSignal.abort());
  expect((await decisions).map((decision) => decision.behavior)).toEqual(["deny", "deny", "deny"]);
  expect(send).not.toHaveBeenCalled();
});

test.each([{}, { questions: [] }, { questions: [{ question: " " }] }])(
  "nobody waits for an answer to %j",
  async (input) => {
    const send = vi.fn();
    const decision = await createAskUserService(vi.fn()).handleAskUserQuestion("s1", input, undefined, send);
    expect(decision).toMatchObject({ behavior: "deny", message: expect.stringContaining("questions 至少要有一项") });
    expect(send).not.toHaveBeenCalled();
  },
);

test("an answer settles its request once, and leaves nothing with the run's signal", async () => {
  const onUnanswered = vi.fn();
  const { signal } = new AbortController();
  const { permissions, questions, plans, send, decisions } = askAll(onUnanswered, signal);
  const [permission, question, plan] = send.mock.calls.map(([request]) => request);
  expect(permission).toMatchObject({
    command: "ls",
    description: "执行命令: ls",
    dangerLevel: "dangerous",
    allowAlways: false,
  });
  expect(question.questions).toEqual([{ question: "Which?" }]);
  expect(permissions.respondToPermission(permission.requestId, "allow", true)).toBe("s1");
  expect(permissions.respondToPermission(permission.requestId, "deny")).toBeNull();
  questions.respondToAskUser({ requestId: question.requestId, answers: { "Which?": "This" } });
  plans.respondToExitPlanMode({ requestId: plan.requestId, action: "feedback", feedback: "Shorter" });
  expect(await decisions).toEqual([
    { behavior: "allow", updatedInput: { command: "ls" } },
    { behavior: "allow", updatedInput: { questions: [{ question: "Which?" }, null], answers: { "Which?": "This" } } },
    { behavior: "deny", message: expect.stringMatching(/^用户没有批准计划，要求修改：Shorter\n仍在计划模式/) },
  ]);
  expect(onUnanswered).not.toHaveBeenCalled();
  expect(getEventListeners(signal, "abort")).toEqual([]);
});

test.each([
  ["PowerShell", "dangerous"],
  ["mcp__collaboration__create_specialist", "normal"],
  ["mcp__collaboration__delete_specialist", "dangerous"],
  ["mcp__collaboration__update_library_skill", "normal"],
])("the card for %s is headed as a %s one", (tool, dangerLevel) => {
  const send = vi.fn();
  void createPermissionService(vi.fn()).requestSingleApproval("s1", tool, {}, {}, send);
  expect(send).toHaveBeenCalledWith(expect.objectContaining({ dangerLevel, allowAlways: false }));
});

test("an approved plan is the plan that was read", async () => {
  using place = openFolder();
  const planFile = join(place.folder, "plan.MD");
  const submit = async (file: string, beforeAnswer = () => {}) => {
    const plans = createExitPlanService(() => {});
    const sent: ExitPlanRequest[] = [];
    const options = { planDirectory: place.folder };
    const decision = plans.handleExitPlanMode(
      "s1",
      { planFile: file },
      undefined,
      (request) => sent.push(request),
      options,
    );
    beforeAnswer();
    for (const { requestId } of sent) plans.respondToExitPlanMode({ requestId, action: "approve_bypass" });
    return decision;
  };

  writeFileSync(planFile, "a".repeat(1_048_576));
  expect(await submit(planFile)).toMatchObject({ behavior: "allow", targetMode: "bypassPermissions" });
  expect(await submit(planFile, () => writeFileSync(planFile, "b"))).toEqual({
    behavior: "deny",
    message: "计划文档在审批期间已变更，请重新提交计划审批",
  });

  writeFileSync(join(place.folder, "big.md"), "a".repeat(1_048_577));
  writeFileSync(join(place.folder, "plan.txt"), "");
  symlinkSync(planFile, join(place.folder, "link.md"));
  const refused = [
    "plan.MD",
    ...["big.md", "plan.txt", "link.md", "missing.md"].map((name) => join(place.folder, name)),
  ];
  for (const file of refused) expect(await submit(file)).toMatchObject({ behavior: "deny" });
});

test("in plan mode only Markdown files of the plan folder can be written, and no link leads out", () => {
  using place = openFolder();
  const plans = join(place.folder, "plan");
  mkdirSync(join(plans, "sub"), { recursive: true });
  writeFileSync(join(plans, "a.md"), "");
  symlinkSync(place.folder, join(plans, "out"));
  symlinkSync(join(place.folder, "b.md"), join(plans, "b.md"));
  const accepts = (path: string) => isSessionPlanMarkdownPath(path.startsWith("/") ? path : `${plans}/${path}`, plans);
  expect(["a.md", "new.MD", "sub/new.md", "new/deep/plan.md"].filter((path) => !accepts(path))).toEqual([]);
  const outside = ["a.txt", "../a.md", "sub/../../a.md", "out/a.md", "out/new/a.md", "b.md", "sub", "/etc/a.md", ""];
  expect(outside.filter(accepts)).toEqual([]);
  expect(isSessionPlanMarkdownPath("a.md", plans)).toBe(false);
  expect(isSessionPlanMarkdownPath(join(plans, "out", "a.md"), join(plans, "out"))).toBe(false);
});
