import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { expect, it } from "vitest";
import { buildSwitcherSections, moveToFrontLimited, pickSwitcherTarget } from "./session-switcher.ts";

const session = (id: string, updatedAt: number, more: Partial<AgentSessionMeta> = {}): AgentSessionMeta => ({
  id,
  title: id,
  createdAt: 0,
  updatedAt,
  ...more,
});

it("lists the current group first, then the other sessions by their last visit", () => {
  const sections = buildSwitcherSections({
    sessions: [
      session("never", 90),
      session("never-old", 10),
      session("visited", 1),
      session("child", 80, { parentSessionId: "parent", sourceDelegationId: "d" }),
      session("parent", 5),
      session("archived", 99, { archived: true }),
    ],
    workspaces: [],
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
  ["the session visited before", "a", ["a", "b"], 1, "b"],
  ["the last session of the list when going backwards", "a", ["a", "b"], -1, "c"],
  ["the last visited session if none is open", null, ["b"], 1, "b"],
  ["the last session of the list when going backwards and none is open", null, ["b"], -1, "c"],
])("highlights %s", (_case, active, visits, direction, expected) => {
  const ids = ["a", "b", "c"];
  expect(ids[pickSwitcherTarget(ids, active, visits, direction as 1 | -1)]).toBe(expected);
});

it("returns the same list if the session is already the first", () => {
  const ids = ["a", "b"];
  expect(moveToFrontLimited(ids, "a")).toBe(ids);
  expect(moveToFrontLimited(ids, "c", 2)).toEqual(["c", "a"]);
});
