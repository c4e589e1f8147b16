import { expect, it } from "vitest";
import { computeSessionStatuses, type SessionStatus } from "./session-status.ts";

const sessionsById = new Map<string, object>([
  ["parent", {}],
  ["child", { parentSessionId: "parent", sourceDelegationId: "d1" }],
  ["other-child", { parentSessionId: "parent", sourceDelegationId: "d2" }],
  ["forked", { parentSessionId: "parent" }],
  ["cancelled", { delegationStatus: "cancelled" }],
  ["paused", { delegationStatus: "interrupted", durablePending: true }],
  ["stopped", { stoppedByUser: true }],
]);
const RUNS = { running: { running: true }, ended: { running: false } };
const compacting = { running: true, contextCompaction: { status: "running" as const, afterCompletedTurn: true } };

it.each<
  [string, Parameters<typeof computeSessionStatuses>[0]["runStates"], string[], string[], [string, SessionStatus][]]
>([
  ["shows a running session", [["forked", RUNS.running]], [], [], [["forked", "running"]]],
  [
    "shows ended sessions that nobody has looked at",
    [["forked", RUNS.ended]],
    [],
    ["forked", "broken", "cancelled", "paused", "stopped"],
    [
      ["forked", "completed"],
      ["broken", "failed"],
    ],
  ],
  [
    "shows a session that only compacts its context after the answer as completed",
    [["child", compacting]],
    [],
    [],
    [["child", "completed"]],
  ],
  [
    "shows a parent as blocked if one sub-session waits for the person and another one runs",
    [
      ["child", RUNS.running],
      ["other-child", RUNS.running],
      ["parent", RUNS.running],
    ],
    ["child"],
    [],
    [
      ["child", "blocked"],
      ["other-child", "running"],
      ["parent", "blocked"],
    ],
  ],
  [
    "does the same if the waiting sub-session comes last",
    [
      ["other-child", RUNS.running],
      ["child", RUNS.running],
    ],
    ["child"],
    ["parent"],
    [
      ["other-child", "running"],
      ["child", "blocked"],
      ["parent", "blocked"],
    ],
  ],
])("%s", (_case, runStates, waiting, unviewedCompletions, expected) => {
  const isWaitingForPerson = (id: string) => waiting.includes(id);
  const hasFailed = (id: string) => id === "broken";
  const statuses = computeSessionStatuses({
    runStates,
    isWaitingForPerson,
    unviewedCompletions,
    hasFailed,
    sessionsById,
  });
  expect(statuses).toEqual(new Map(expected));
});
