import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { describe, expect, it } from "vitest";
import { addNews, formatRelativeTime, groupWorksByProject, listPinnedSessions, shownEntries } from "./session-list.ts";

const work = (id: string, updatedAt: number, more: Partial<AgentSessionMeta> = {}): AgentSessionMeta => ({
  id,
  title: id,
  createdAt: 0,
  updatedAt,
  ...more,
});
const idsOf = (sessions: { id: string }[]) => sessions.map((session) => session.id);

describe("the groups of the list", () => {
  const below = (parentSessionId: string) => ({ parentSessionId, sourceDelegationId: "d", workspaceId: "p" });
  const sessions = [
    work("old", 1, { workspaceId: "p" }),
    work("parent", 9, { workspaceId: "p" }),
    work("child", 8, below("parent")),
    work("orphan", 7, below("archived")),
    work("pinned", 2, { workspaceId: "p", pinned: true }),
    work("archived", 6, { workspaceId: "p", archived: true }),
    work("draft", 10, { workspaceId: "p" }),
    work("loose", 5, { workspaceId: "deleted" }),
  ];
  const workspaces = [
    { id: "p", name: "Plans" },
    { id: "q", name: "Quiet" },
  ];
  const group = (filter = "", archived = false) =>
    groupWorksByProject({ sessions, workspaces, draftIds: new Set(["draft"]), filter, archived }).map(
      ({ name, entries, count }) => [
        name,
        count,
        ...entries.map(({ session, children }) => [session.id, ...idsOf(children)]),
      ],
    );

  it("puts sub-works under their parent, pinned works first and works without a project last", () => {
    expect(group()).toEqual([
      ["Plans", 5, ["pinned"], ["parent", "child"], ["orphan"], ["old"]],
      ["Quiet", 0],
      ["临时工作", 1, ["loose"]],
    ]);
  });

  it("draws a sub-work of a sub-work under the topmost parent, and works that are each other's parent on their own", () => {
    const below = (id: string, parentSessionId: string) => work(id, 0, { parentSessionId, sourceDelegationId: id });
    const sessions = [work("top", 0), below("a", "top"), below("b", "a"), below("x", "y"), below("y", "x")];
    const groups = groupWorksByProject({ sessions, workspaces: [], draftIds: new Set(), filter: "", archived: false });
    const rows = groups[0]!.entries.map(({ session, children }) => [session, ...children].map(({ id }) => id));
    expect(rows).toEqual([["top", "a", "b"], ["x"], ["y"]]);
  });

  it.each([
    ["a found sub-work with its parent", "CHILD", [["Plans", 2, ["parent", "child"]]]],
    ["all works of a found project, and an empty one", "qui", [["Quiet", 0]]],
    ["nothing", "nowhere", []],
  ])("shows %s", (_case, filter, expected) => {
    expect(group(filter)).toEqual(expected);
  });

  it("shows archived works on their own", () => {
    expect(group("", true)).toEqual([["Plans", 1, ["archived"]]]);
  });
});

it("gives only the newest run of a scheduled task a place, and lets only that be news", () => {
  const run = (id: string, more: object = {}) => work(id, 0, { sourceAutomationId: "daily", ...more });
  const sessions = [
    run("27"),
    run("26"),
    run("25"),
    run("asked", { automationGraduated: true }),
    run("24"),
    work("trip", 0),
  ];
  const entries = sessions.map((session) => ({ session, children: [] }));
  const shown = shownEntries([...entries, { session: work("late", 0), children: [] }], (id) => id === "25");
  expect(shown.map(({ session }) => session.id)).toEqual(["27", "25", "asked", "trip"]);

  const byId = new Map(sessions.map((session) => [session.id, session]));
  expect([...addNews(new Set(["26", "asked", "trip"]), "27", byId)]).toEqual(["asked", "trip", "27"]);
});

it("orders pinned works by when they were pinned", () => {
  const pinned = (id: string, pinnedAt?: number, archived = false) => work(id, 0, { pinned: true, pinnedAt, archived });
  const sessions = [pinned("b"), pinned("late", 9), pinned("a"), pinned("away", 10, true), pinned("draft", 11)];
  expect(idsOf(listPinnedSessions(sessions, new Set(["draft"])))).toEqual(["late", "a", "b"]);
});

it.each([
  [-5, "刚刚"],
  [59_999, "刚刚"],
  [60_000, "1 分钟"],
  [3_599_000, "59 分钟"],
  [45 * 86_400_000, "1 月"],
  [800 * 86_400_000, "2 年"],
])("tells an age of %i ms as %s", (age, text) => {
  expect(formatRelativeTime(0, age)).toBe(text);
});
