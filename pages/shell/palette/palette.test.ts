import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { createStore } from "jotai";
import { afterEach, expect, it, vi } from "vitest";
import { agentMessagesAtom } from "../../state/messages.ts";
import { modelChannelsAtom } from "../../state/models.ts";
import { agentSessionsAtom, workspacesAtom } from "../../state/sessions.ts";
import { settingsAtom } from "../../state/settings.ts";
import { allResultFilesAtom, buildResultFileIndex } from "./result-file-index.ts";
import { startSearchSessionAtom } from "./search-session.ts";

afterEach(() => vi.unstubAllGlobals());

it.each([
  { enabled: true, channel: "quick", model: "deepseek-v4-flash" },
  { enabled: false, channel: "usual", model: "usual-model" },
])("the search session uses a model from the same channel: $channel", async ({ enabled, channel, model }) => {
  const createAgentSession = vi.fn(async () => ({ id: "new", title: "", updatedAt: 1 }));
  vi.stubGlobal("pageBridge", { createAgentSession });
  const store = createStore();
  store.set(settingsAtom, { agentChannelId: "usual", agentModelId: "usual-model" });
  store.set(modelChannelsAtom, [
    { id: "quick", enabled: true, models: [{ id: "deepseek-v4-flash", enabled }] } as ModelChannel,
  ]);
  expect(await store.set(startSearchSessionAtom, "预算")).toBe(true);
  expect(createAgentSession).toHaveBeenCalledWith(undefined, channel, undefined, model);
});

const wrote = (path: string) => [
  { type: "assistant", message: { content: [{ type: "tool_use", id: path, name: "Write", input: { path } }] } },
  { type: "user", message: { content: [{ type: "tool_result", tool_use_id: path }] } },
];

it("the index leaves out what the agent has written for itself, and what another session may have changed", async () => {
  const paths = ["/files/报价.xlsx", "/own/试印.pdf", "/own/附表.xlsx", "/files/make.mjs"];
  const reply = { type: "assistant", message: { content: [{ type: "text", text: "见 附表.xlsx" }] } };
  const changed = { type: "system", subtype: "files_changed", files: [{ path: "/files/欠款.xlsx", isShared: true }] };
  vi.stubGlobal("pageBridge", {
    getAgentSessionSDKMessages: async () => [...paths.flatMap(wrote), reply, changed],
    getAgentSessionPath: async () => "/own",
    getWorkspaceFilesPath: async () => "/files",
    filterMissingFilePaths: async () => [],
    locateFilePaths: async (found: string[]) => found,
  });
  const store = createStore();
  store.set(workspacesAtom, [{ id: "p", slug: "p", name: "客户资料", createdAt: 0, updatedAt: 0 }]);
  store.set(agentSessionsAtom, [
    { id: "w", title: "", workspaceId: "p", agentCwdMode: "project", createdAt: 1, updatedAt: 1 },
  ]);
  await buildResultFileIndex(store, new AbortController().signal);
  expect(store.get(allResultFilesAtom).map(({ path }) => path)).toEqual(["/files/报价.xlsx", "/own/附表.xlsx"]);
});

it("the index doesn't create file URLs, reads each session once, and removes deleted and unreadable files", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const transcripts: Record<string, unknown[]> = { one: wrote("a.md"), two: [...wrote("a.md"), ...wrote("b.md")] };
  const read = vi.fn(async (id: string) => transcripts[id] ?? Promise.reject(new Error("damaged")));
  let gone: string[] = [];
  // There is no `resolveFilePath`, which would create URLs.
  vi.stubGlobal("pageBridge", {
    getAgentSessionSDKMessages: read,
    filterMissingFilePaths: async () => gone,
    locateFilePaths: async (paths: string[]) => paths.map((path) => `/site/${path}`),
  });
  const store = createStore();
  store.set(
    agentSessionsAtom,
    ["one", "two", "damaged"].map((id, updatedAt) => ({ id, updatedAt }) as AgentSessionMeta),
  );
  const build = async () => {
    await buildResultFileIndex(store, new AbortController().signal);
    return Object.fromEntries(store.get(allResultFilesAtom).map(({ path, versions = 0 }) => [path, versions]));
  };
  expect(await build()).toEqual({ "/site/a.md": 2, "/site/b.md": 1 });
  // What the core tells during a run counts until the run is over, and in the transcript.
  const record: SDKMessage = { type: "system", subtype: "files_changed", files: [{ path: "c.pdf", updatedAt: 6 }] };
  store.set(agentMessagesAtom, new Map([["two", [record]]]));
  expect(await build()).toEqual({ "/site/a.md": 2, "/site/b.md": 1, "/site/c.pdf": 0 });
  store.set(agentMessagesAtom, new Map());
  transcripts.two!.push({ ...record, files: [] });
  store.set(agentSessionsAtom, (sessions) =>
    sessions.map((one) => (one.id === "two" ? { ...one, updatedAt: 8 } : one)),
  );
  expect(await build()).toEqual({ "/site/a.md": 2, "/site/b.md": 1 });
  gone = ["b.md"];
  read.mockClear();
  expect(await build()).toEqual({ "/site/a.md": 2 });
  expect(read.mock.calls).toEqual([["damaged"]]);
});
