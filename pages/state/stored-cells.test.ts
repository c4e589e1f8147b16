import { createStore } from "jotai";
import { beforeEach, expect, it, vi } from "vitest";
import { projectRailStateAtom, sidebarCollapsedAtom } from "./layout.ts";
import {
  agentSessionsAtom,
  currentAgentSessionIdAtom,
  currentWorkspaceIdAtom,
  draftSessionIdsAtom,
} from "./sessions.ts";

const storage = () => {
  const items = new Map<string, string>();
  return {
    items,
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, text: string) => items.set(key, text),
  };
};
let [profile, tab] = [storage(), storage()];
beforeEach(() => {
  [profile, tab] = [storage(), storage()];
  vi.stubGlobal("localStorage", profile);
  vi.stubGlobal("sessionStorage", tab);
  return () => vi.unstubAllGlobals();
});

it("reads again what an earlier page left, and does not trust it", () => {
  const store = createStore();
  store.set(sidebarCollapsedAtom, true);
  store.set(draftSessionIdsAtom, new Set(["unused"]));
  expect(createStore().get(sidebarCollapsedAtom)).toBe(true);
  expect(createStore().get(draftSessionIdsAtom)).toEqual(new Set(["unused"]));
  profile.items.set("velmora-sidebar-collapsed", '"yes"');
  tab.items.set("velmora-draft-sessions", "{");
  expect(createStore().get(sidebarCollapsedAtom)).toBe(false);
  expect(createStore().get(draftSessionIdsAtom)).toEqual(new Set());
});

it("remembers the directory for each project, within its widths", () => {
  const store = createStore();
  store.set(currentWorkspaceIdAtom, "p");
  store.set(projectRailStateAtom, { width: 1000 });
  store.set(projectRailStateAtom, { expanded: true });
  expect(store.get(projectRailStateAtom)).toEqual({ expanded: true, width: 420 });
  // A work outside every project has a directory of its own, also while a project is current.
  store.set(agentSessionsAtom, [{ id: "a", title: "", createdAt: 1, updatedAt: 1 }]);
  store.set(currentAgentSessionIdAtom, "a");
  expect(store.get(projectRailStateAtom)).toEqual({ expanded: false, width: 300 });
});
