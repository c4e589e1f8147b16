import { createStore } from "jotai";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { agentDraftsAtom, quotedSelectionAtom } from "./composer.ts";
import { directoryRailStateAtom, sidebarCollapsedAtom } from "./layout.ts";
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
    removeItem: (key: string) => items.delete(key),
  };
};
let [profile, tab] = [storage(), storage()];
beforeEach(() => {
  [profile, tab] = [storage(), storage()];
  vi.stubGlobal("localStorage", profile);
  vi.stubGlobal("sessionStorage", tab);
  return () => vi.unstubAllGlobals();
});

it("restores stored values after a reload, and validates them", () => {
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

it("keeps the content of a composer after a reload, until it is sent", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const store = createStore();
  const quotes = new Map([["a", { text: "这一句", filePath: "计划.md", capturedAt: 1 }]]);
  store.set(agentDraftsAtom, new Map([["a", "写到一半"]]));
  store.set(quotedSelectionAtom, quotes);
  vi.runAllTimers();
  expect(createStore().get(agentDraftsAtom)).toEqual(new Map([["a", "写到一半"]]));
  expect(createStore().get(quotedSelectionAtom)).toEqual(quotes);
  store.set(agentDraftsAtom, new Map());
  store.set(quotedSelectionAtom, new Map());
  vi.runAllTimers();
  expect(profile.items.size).toBe(0);
});

it("stores the file panel's state for each workspace, and limits its width", () => {
  const store = createStore();
  store.set(currentWorkspaceIdAtom, "p");
  store.set(directoryRailStateAtom, { width: 1000 });
  store.set(directoryRailStateAtom, { expanded: true });
  expect(store.get(directoryRailStateAtom)).toEqual({ expanded: true, width: 420 });
  // Sessions without a workspace have their own state, even if a workspace is selected.
  store.set(agentSessionsAtom, [{ id: "a", title: "", createdAt: 1, updatedAt: 1 }]);
  store.set(currentAgentSessionIdAtom, "a");
  expect(store.get(directoryRailStateAtom)).toEqual({ expanded: false, width: 300 });
});
