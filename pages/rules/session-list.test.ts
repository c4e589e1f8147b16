import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { describe, expect, it } from "vitest";
import {
  addNews,
  formatRelativeTime,
  groupSessionsByWorkspace,
  listPinnedSessions,
  shownEntries,
} from "./session-list.ts";

const makeSession = (id: string, updatedAt: number, more: Partial<AgentSessionMeta> = {}): AgentSessionMeta => ({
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
    makeSession("old", 1, { workspaceId: "p" }),
    makeSession("parent", 9, { workspaceId: "p" }),
    makeSession("child", 8, below("parent")),
    makeSession("orphan", 7, below("archived")),
    makeSession("pinned", 2, { workspaceId: "p", pinned: true }),
    makeSession("archived", 6, { workspaceId: "p", archived: true }),
    makeSession("loose", 5, { workspaceId: "deleted" }),
  ];
  const workspaces = [
    { id: "p", name: "Plans" },
    { id: "q", name: "Quiet" },
  ];
  const group = (filter = "", archived = false) =>
    groupSessionsByWorkspace({ sessions, workspaces, filter, archived }).map(({ name, entries }) => [
      name,
      ...entries.map(({ session, children }) => [session.id, ...idsOf(children)]),
    ]);

  it("puts sub-sessions under their parent, pinned sessions first and sessions without a workspace last", () => {
    expect(group()).toEqual([
      ["Plans", ["pinned"], ["parent", "child"], ["orphan"], ["old"]],
      ["Quiet"],
      ["临时工作", ["loose"]],
    ]);
  });

  it("puts a sub-session of a sub-session under the topmost parent, and lists sessions separately that are each other's parents", () => {
    const below = (id: string, parentSessionId: string) =>
      makeSession(id, 0, { parentSessionId, sourceDelegationId: id });
    const sessions = [makeSession("top", 0), below("a", "top"), below("b", "a"), below("x", "y"), below("y", "x")];
    const groups = groupSessionsByWorkspace({
      sessions,
      workspaces: [],
      filter: "",
      archived: false,
    });
    const rows = groups[0]!.entries.map(({ session, children }) => [session, ...children].map(({ id }) => id));
    expect(rows).toEqual([["top", "a", "b"], ["x"], ["y"]]);
  });

  it.each([
    ["a matching sub-session with its parent", "CHILD", [["Plans", ["parent", "child"]]]],
    ["all sessions of a matching workspace, and an empty workspace", "qui", [["Quiet"]]],
    ["nothing", "nowhere", []],
  ])("shows %s", (_case, filter, expected) => {
    expect(group(filter)).toEqual(expected);
  });

  it("shows archived sessions separately", () => {
    expect(group("", true)).toEqual([["Plans", ["archived"]]]);
    const [plans, quiet] = groupSessionsByWorkspace({ sessions, workspaces, filter: "", archived: false });
    expect([plans!.hidesArchived, quiet!.hidesArchived]).toEqual([true, false]);
  });
});

it("lists only the newest run of a scheduled task among the first, and marks only that one as new", () => {
  const run = (id: string, more: object = {}) => makeSession(id, 0, { sourceAutomationId: "daily", ...more });
  const sessions = [
    run("27"),
    run("26"),
    run("25"),
    run("asked", { automationGraduated: true }),
    run("24"),
    makeSession("trip", 0),
  ];
  const entries = sessions.map((session) => ({ session, children: [] }));
  const shown = shownEntries([...entries, { session: makeSession("late", 0), children: [] }], (id) => id === "25");
  expect(shown.map(({ session }) => session.id)).toEqual(["27", "25", "asked", "trip"]);

  const byId = new Map(sessions.map((session) => [session.id, session]));
  expect([...addNews(new Set(["26", "asked", "trip"]), "27", byId)]).toEqual(["asked", "trip", "27"]);
});

it("orders pinned sessions by when they were pinned", () => {
  const pinned = (id: string, pinnedAt?: number, archived = false) =>
    makeSession(id, 0, { pinned: true, pinnedAt, archived });
  const sessions = [pinned("b"), pinned("late", 9), pinned("a"), pinned("away", 10, true)];
  expect(idsOf(listPinnedSessions(sessions))).toEqual(["late", "a", "b"]);
});

it.each([
  [-5, "刚刚"],
  [59_999, "刚刚"],
  [60_000, "1 分钟"],
  [3_599_000, "59 分钟"],
  [45 * 86_400_000, "1 月"],
  [800 * 86_400_000, "2 年"],
])("shows an age of %i ms as %s", (age, text) => {
  expect(formatRelativeTime(0, age)).toBe(text);
});
