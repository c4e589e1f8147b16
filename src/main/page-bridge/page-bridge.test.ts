import { expect, test, vi } from "vitest";
import type { PageTransport } from "../../host/bridge/page-transport.ts";
import { createPageBridge } from "./page-bridge.ts";

function createFakeTransport() {
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>();
  const sent: [channel: string, args: unknown[]][] = [];
  const transport: PageTransport = {
    driven: true,
    invoke: async (channel, args) => void sent.push([channel, args]),
    send: () => {},
    on(channel, hear) {
      const own = listeners.get(channel) ?? new Set();
      const listener = (...values: unknown[]) => hear(...values);
      listeners.set(channel, own.add(listener));
      return () => void own.delete(listener);
    },
    sendSync: (channel) => (channel === "settings:update-sync" ? undefined : true),
    pathForFile: () => "/tmp/a.txt",
  };
  const emit = (channel: string, ...values: unknown[]) => {
    for (const hear of [...(listeners.get(channel) ?? [])]) hear(...values);
  };
  return { transport, sent, emit, bridge: createPageBridge(transport) };
}

test("a request sends as many arguments as its member has, absent ones included", async () => {
  const { bridge, sent } = createFakeTransport();
  // biome-ignore lint/suspicious/noExplicitAny: wrong numbers of arguments are what is tried here, and members without types
  const loose = bridge as any;
  loose.listWorktrees("/project");
  loose.openFolderDialog("too much");
  loose.searchWorkspaceFiles("/project", "a");
  loose.truncateMessagesFrom("c", "m", null);
  loose.migrationExportV2({ all: true });
  loose.kestrun.issueReportDraft();
  loose.kestrun.modelCloudQuota("company");
  loose.agentMarket.getState();
  loose.agentMarket.setLibrarySkillEnabled("pdf", false);
  loose.agentMarket.createAgent({ name: "a" });
  loose.velmoraMvp.getIssue({ issue_id: "1" });
  expect(sent).toEqual([
    ["git:list-worktrees", ["/project", undefined]],
    ["agent:open-folder-dialog", []],
    ["agent:search-workspace-files", ["/project", "a", 20, undefined, undefined]],
    ["chat:truncate-messages-from", ["c", "m", null]],
    ["migration:exportV2", [{ all: true }]],
    ["issue-report:draft", []],
    ["kestrun:model-cloud:quota", ["company"]],
    ["agent-market:state", [undefined]],
    ["agent-market:library:set-enabled", [{ slug: "pdf", enabled: false }]],
    ["agent-market:agents:create", [{ name: "a" }]],
    ["velmora-mvp:issues:get", [{ issue_id: "1" }]],
  ]);
});

test("each subscription counts on its own and gets what its member promises", () => {
  const { bridge, emit } = createFakeTransport();
  const hear = vi.fn();
  const stop = bridge.onAgentTitleUpdated(hear);
  bridge.onAgentTitleUpdated(hear);
  emit("agent:title-updated", { title: "a" }, "more");
  expect(hear.mock.calls).toEqual([[{ title: "a" }], [{ title: "a" }]]);
  stop();
  stop();
  emit("agent:title-updated", { title: "b" });
  expect(hear).toHaveBeenCalledTimes(3);

  const other = vi.fn();
  bridge.onCapabilitiesChanged(other);
  emit("agent:capabilities-changed", "dropped");
  bridge.onWorkspaceFilesChanged(other);
  emit("agent:workspace-files-changed", ["a", 3, "b"]);
  emit("agent:workspace-files-changed", "a");
  expect(other.mock.calls).toEqual([[], [["a", "b"]], [undefined]]);
});

test("an event that asks the page to open something waits for its first listener", async () => {
  const { bridge, emit } = createFakeTransport();
  emit("tray:create-session", { mode: "agent" });
  emit("tray:create-session", { mode: "chat" });
  const heard: string[] = [];
  // A component may unmount and mount again before anything was delivered.
  bridge.onTrayCreateSession(() => heard.push("gone"))();
  const stop = bridge.onTrayCreateSession(({ mode }) => heard.push(mode));
  heard.push("subscribed");
  await Promise.resolve();
  emit("tray:create-session", { mode: "agent" });
  expect(heard).toEqual(["subscribed", "agent", "chat", "agent"]);

  stop();
  emit("tray:create-session", { mode: "agent" });
  bridge.onTrayCreateSession(() => heard.push("late"));
  await Promise.resolve();
  expect(heard).toHaveLength(4);
});

test("a blocking save that fails says so and never throws", () => {
  const { bridge } = createFakeTransport();
  expect(bridge.updateSettingsSync({ themeMode: "dark" })).toBe(false);
  expect(bridge.saveScratchPadSync("text")).toBe(true);
});
