import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { QueuedAgentMessage } from "@velmora/shared/types/agent-session.ts";
import { WORKFLOW_RESULT_MARKER, type WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import { expect, test } from "vitest";
import { composeMessage } from "../rules/message-parts.ts";
import { readQueuedMessage } from "../rules/queued-message.ts";
import { describeStages, describeStep } from "./card-rules.ts";
import { buildDraftPlacement, collectResultMessages, placeOthers } from "./draft-placement.ts";
import { createOrderedLoads } from "./ordered-loads.ts";

function exchange(id: string, tool: string, content: unknown, is_error = false): SDKMessage[] {
  return [
    { type: "assistant", message: { content: [{ type: "tool_use", id, name: `mcp__workflow__${tool}`, input: {} }] } },
    { type: "user", message: { content: [{ type: "tool_result", tool_use_id: id, content, is_error }] } },
  ] as SDKMessage[];
}

test("a draft is placed after the last call that produced it", () => {
  const texts = ["no JSON", "null", '{"draftId":"b"}'].map((text) => ({ type: "text", text }));
  const messages = [
    ...exchange("1", "prepare_workflow", '{"draftId":"a"}'),
    ...exchange("2", "prepare_saved_workflow", texts),
    ...exchange("3", "prepare_workflow", '{"draftId":"a"}'),
    ...exchange("4", "prepare_workflow", '{"draftId":"a"}', true),
    ...exchange("5", "get_runs", '{"draftId":"c"}'),
    ...exchange("6", "prepare_workflow", '{"draftId":"d"}').reverse(),
  ];
  expect(Object.fromEntries(buildDraftPlacement(messages))).toEqual({ a: "3", b: "2" });
});

test("the card of a finished run without a tool call is placed above the message with its result", () => {
  const said = (uuid: string, _createdAt: number, text: string) =>
    ({ type: "user", uuid, _createdAt, message: { content: [{ type: "text", text }] } }) as SDKMessage;
  const results = collectResultMessages([
    said("question", 15, "到哪了？"),
    said("first", 20, `${WORKFLOW_RESULT_MARKER}已完成`),
    said("second", 40, `${WORKFLOW_RESULT_MARKER}已完成`),
  ]);
  const runs = Object.entries({ a: 10, placed: 10, b: 30, cancelled: 50, running: undefined }).map(
    ([id, completedAt]) => ({ id, draftId: id, completedAt }) as WorkflowRunView,
  );
  const { above, runs: atEnd } = placeOthers({ drafts: [], runs, error: "" }, new Map([["placed", "call"]]), results);
  const idsOf = (list: WorkflowRunView[]) => list.map(({ id }) => id).join();
  expect([...above].map(([message, list]) => [message, idsOf(list)])).toEqual([
    ["first", "a"],
    ["second", "b"],
  ]);
  expect(idsOf(atEnd)).toBe("cancelled,running");
});

test("a phase shows its agents, and whether they work in parallel", () => {
  const actors = ["甲", "乙"].map((name) => ({ id: name, name }));
  const steps = ["读甲", "读乙", "改乙", "改甲"].map((id) => ({ id, label: id, phase: id[0], actorId: id[1]! }));
  const preview = { phases: ["读", "改", "空"], actors, steps, dependencies: [{ from: "改乙", to: "改甲" }] };
  expect(describeStages(preview).map(({ people }) => people)).toEqual(["甲 · 乙 · 同时处理", "甲 · 乙", "整理交付"]);
  expect(describeStages({ ...preview, phases: [] })).toEqual([{ name: "处理与交付", people: "甲 · 乙" }]);

  const many = [..."甲乙丙丁"].map((id) => ({ id, name: id, label: id, actorId: id }));
  const [stage] = describeStages({ phases: [], actors: many, steps: many, dependencies: [] });
  expect(stage!.people).toBe("甲 · 乙 · 丙 · 丁 · 最多 3 位同时处理");
});

test.each([
  ["running", "waiting", "s", "等你回应"],
  ["running", "waiting", "other", undefined],
  ["running", "failed", "other", "已停止"],
  ["waiting", "paused", "other", "等待"],
] as const)("a %s step of a %s run in which %s asks is shown as %s", (step, status, sessionId, label) => {
  const pendingActions = [{ requestId: "r", sessionId, kind: "question" as const }];
  expect(describeStep({ status: step, sessionId: "s" }, { status, pendingActions })?.label).toBe(label);
});

test("an older result never replaces a newer one, and none is shown after the end", async () => {
  const answers = Array.from({ length: 4 }, () => Promise.withResolvers<string>());
  const waiting = [...answers];
  const shown: unknown[] = [];
  const show = (value: unknown) => void shown.push(value);
  const loads = createOrderedLoads(() => waiting.shift()!.promise, show, show);
  for (const _ of answers) loads.start();
  answers[2]!.resolve("已完成");
  answers[0]!.resolve("正在协作");
  answers[1]!.reject("late failure");
  await Promise.resolve();
  loads.end();
  answers[3]!.resolve("too late");
  await Promise.resolve();
  expect(shown).toEqual(["已完成"]);
});

test("a queued result is shown as its notice, and is sent completely", () => {
  const input = { userMessage: "<workflow_result>…", rawUserMessage: `${WORKFLOW_RESULT_MARKER}已完成` };
  const waiting = readQueuedMessage({ input } as QueuedAgentMessage);
  expect([waiting.text, composeMessage(waiting)]).toEqual(["已完成", input]);
});
