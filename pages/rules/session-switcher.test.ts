import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { expect, it } from "vitest";
import { buildSwitcherSections, moveToFrontLimited, pickSwitcherTarget } from "./session-switcher.ts";

const work = (id: string, updatedAt: number, more: Partial<AgentSessionMeta> = {}): AgentSessionMeta => ({
  id,
  title: id,
  createdAt: 0,
  updatedAt,
  ...more,
});

it("lists the current group first, then the others as they were visited", () => {
  const sections = buildSwitcherSections({
    sessions: [
      work("never", 90),
      work("never-old", 10),
      work("visited", 1),
      work("child", 80, { parentSessionId: "parent", sourceDelegationId: "d" }),
      work("parent", 5),
      work("archived", 99, { archived: true }),
      work("draft", 100),
    ],
    workspaces: [],
    draftIds: new Set(["draft"]),
    statuses: new Map(),
    visitOrder: ["child", "visited"],
    activeSessionId: "child",
  });
  expect(sections.map(({ id, candidates }) => [id, ...candidates.map((candidate) => candidate.id)])).toEqual([
    ["collaboration", "parent", "child"],
    ["recent", "visited", "never", "never-old"],
  ]);
});

it.each([
  ["the work visited before", "a", ["a", "b"], 1, "b"],
  ["backwards: the last in the order", "a", ["a", "b"], -1, "c"],
  ["without an open work: the last visited one", null, ["b"], 1, "b"],
  ["without an open work, backwards", null, ["b"], -1, "c"],
])("highlights %s", (_case, active, visits, direction, expected) => {
  const ids = ["a", "b", "c"];
  expect(ids[pickSwitcherTarget(ids, active, visits, direction as 1 | -1)]).toBe(expected);
});

it("keeps the same list when the first visit stays first", () => {
  const ids = ["a", "b"];
  expect(moveToFrontLimited(ids, "a")).toBe(ids);
  expect(moveToFrontLimited(ids, "c", 2)).toEqual(["c", "a"]);
});
