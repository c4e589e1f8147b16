import { describe, expect, it } from "vitest";
import {
  closeTab,
  compactTabsForRestore,
  getSplitLayoutActiveTabId,
  makeScratchTab,
  makeTutorialTab,
  openTab,
  previewTabId,
  previewTabTitle,
  renameSessionTabs,
  type TabEntry,
  toPersistedTabState,
} from "./tabs.ts";

const scratch = makeScratchTab();
const session = (id: string): TabEntry => ({ id, type: "agent", sessionId: id, title: id });
const preview = (sessionId: string): TabEntry => ({
  id: previewTabId(sessionId),
  type: "preview",
  sessionId,
  title: "预览：a.md",
});
const idsOf = ({ tabs, activeTabId }: { tabs: TabEntry[]; activeTabId: string | null }) => [
  ...tabs.map((tab) => (tab.id === activeTabId ? `[${tab.type}]` : tab.type)),
];

describe("opening", () => {
  const open = [scratch, session("a"), preview("a")];

  it("leaves one session beside the scratch pad", () => {
    const { tabs, activeTabId } = openTab(open, { type: "agent", sessionId: "b", title: "B" });
    expect(tabs).toEqual([scratch, { ...session("b"), title: "B" }]);
    expect(activeTabId).toBe("b");
  });

  it("puts the preview back as it was left", () => {
    const restore = { previewTabOpen: true, previewTitle: "预览：b.md", lastView: "preview" as const };
    const target = { type: "agent" as const, sessionId: "b", title: "B" };
    expect(idsOf(openTab(open, target, restore))).toEqual(["scratch", "agent", "[preview]"]);
    expect(idsOf(openTab(open, target, { ...restore, lastView: "session" }))).toEqual([
      "scratch",
      "[agent]",
      "preview",
    ]);
  });

  it("makes the session of a preview that had none", () => {
    const { tabs } = openTab([scratch], { type: "preview", sessionId: "c", title: "预览：c.md" });
    expect(tabs[1]).toEqual({ ...session("c"), title: "Velmora工作" });
  });
});

describe("closing", () => {
  it.each([
    ["the scratch pad changes nothing", [scratch, session("a")], "a", scratch.id, ["scratch", "[agent]"]],
    ["a session takes its preview along", [scratch, session("a"), preview("a")], previewTabId("a"), "a", ["[scratch]"]],
    [
      "a preview leaves its session",
      [scratch, session("a"), preview("a")],
      previewTabId("a"),
      previewTabId("a"),
      ["scratch", "[agent]"],
    ],
    [
      "another tab keeps the active one",
      [scratch, makeTutorialTab(), session("a")],
      "a",
      "__tutorial__",
      ["scratch", "[agent]"],
    ],
  ])("%s", (_case, tabs, activeTabId, closed, expected) => {
    expect(idsOf(closeTab(tabs, activeTabId, closed))).toEqual(expected);
  });
});

describe("the next start", () => {
  it("remembers sessions only, and an active preview as its session", () => {
    const tabs = [scratch, makeTutorialTab(), session("a"), preview("a")];
    expect(toPersistedTabState(tabs, previewTabId("a"))).toEqual({ tabs: [session("a")], activeTabId: "a" });
    expect(toPersistedTabState([scratch], scratch.id)).toEqual({ tabs: [], activeTabId: scratch.id });
    expect(compactTabsForRestore([session("a"), session("b"), preview("b")])).toEqual([scratch, session("b")]);
  });

  it("reads the active tab of an older layout", () => {
    const panels = [{ activeTabId: "a" }, {}];
    expect(getSplitLayoutActiveTabId({ splitLayout: { panels, focusedPanelIndex: 1 } })).toBe("a");
    expect(getSplitLayoutActiveTabId({ tabs: [] })).toBeNull();
  });
});

it("names previews by their file, and renames all other tabs of a session", () => {
  expect(previewTabTitle("C:\\资料\\计划.md")).toBe("预览：计划.md");
  expect(renameSessionTabs([session("a"), preview("a")], "a", "新名字").map((tab) => tab.title)).toEqual([
    "新名字",
    "预览：a.md",
  ]);
});
