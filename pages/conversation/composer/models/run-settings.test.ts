import { createStore } from "jotai";
import { beforeEach, expect, it, vi } from "vitest";
import { planModeSessionsAtom } from "../../../state/composer.ts";
import { followSessions } from "../../../state/follow-sessions.ts";
import { modelChannelsAtom } from "../../../state/models.ts";
import { agentSessionsAtom } from "../../../state/sessions.ts";
import { serveFakeComposer } from "../../../testing/fake-composer.ts";
import { createFakeCore, type FakeCore, publishFakeCore } from "../../../testing/fake-core.ts";
import { sessionAtomFamily } from "../../session.ts";
import { reasoningAtomFamily } from "./reasoning.ts";
import {
  cyclePermissionMode,
  cycleReasoningLevel,
  selectSessionModel,
  setSessionReasoningLevel,
} from "./run-settings.ts";

const ID = "work";
let core: FakeCore;
let store: ReturnType<typeof createStore>;
beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const record = { id: ID, title: "工作", channelId: "openai", modelId: "gpt-5.1-codex", createdAt: 1, updatedAt: 1 };
  core = createFakeCore({ sessions: [record] });
  serveFakeComposer(core);
  publishFakeCore(core);
  store = createStore();
  followSessions(store);
  store.set(agentSessionsAtom, structuredClone(core.data.sessions));
  store.set(modelChannelsAtom, core.data.channels);
});
const record = () => store.get(sessionAtomFamily(ID)).record!;

it("reverts a refused change, but not a newer one", async () => {
  core.refuseNext("updateSessionReasoningLevel", "没有这一级");
  await Promise.all([setSessionReasoningLevel(store, ID, "low"), setSessionReasoningLevel(store, ID, "medium")]);
  expect(record().reasoningLevel).toBe("medium");

  core.refuseNext("updateSessionReasoningLevel", "没有这一级");
  const refused = setSessionReasoningLevel(store, ID, "low");
  selectSessionModel(store, ID, { channelId: "claude", modelId: "claude-opus-5-5" });
  expect(record()).toMatchObject({ reasoningLevel: "low", modelId: "claude-opus-5-5" });
  await refused;
  expect(record()).toMatchObject({ reasoningLevel: "medium", modelId: "claude-opus-5-5" });
});

it("uses a model whose selection couldn't be stored, until the person selects another one", async () => {
  core.refuseNext("updateAgentSessionModel", "磁盘已满");
  selectSessionModel(store, ID, { channelId: "claude", modelId: "claude-opus-5-5" });
  await new Promise(setImmediate);
  expect(record().modelId).toBe("claude-opus-5-5");
  selectSessionModel(store, ID, { channelId: "openai", modelId: "gpt-5.1-codex" });
  await new Promise(setImmediate);
  expect(record().modelId).toBe("gpt-5.1-codex");
});

it("shows full auto mode when the run has left plan mode, even if an earlier change is refused", async () => {
  core.refuseNext("updateSessionPermissionMode", "正在收尾");
  const refused = cyclePermissionMode(store, ID);
  expect(store.get(sessionAtomFamily(ID)).isPlanning).toBe(true);
  // The run reports its own change before the core refuses the first one.
  store.set(planModeSessionsAtom, new Set());
  await refused;
  expect(store.get(sessionAtomFamily(ID)).isPlanning).toBe(false);
});

it("follows the mode that was chosen in another window since", async () => {
  await cyclePermissionMode(store, ID);
  expect(store.get(sessionAtomFamily(ID)).permissionMode).toBe("plan");
  await pageBridge.updateSessionPermissionMode(ID, "bypassPermissions");
  expect(store.get(sessionAtomFamily(ID))).toMatchObject({ permissionMode: "bypassPermissions", isPlanning: false });
});

it("switches through the levels that the model supports", () => {
  expect(store.get(reasoningAtomFamily(ID))).toMatchObject({ isAvailable: true, level: "high" });
  const seen = Array.from({ length: 4 }, () => {
    cycleReasoningLevel(store, ID);
    return store.get(reasoningAtomFamily(ID)).level;
  });
  expect(new Set(seen).size).toBeGreaterThan(2);
  expect(seen).toContain(store.get(reasoningAtomFamily(ID)).levels[0]);
});
