import { createStore } from "jotai";
import { expect, onTestFinished, test, vi } from "vitest";
import { agentDraftsAtom, sessionPendingAttachmentsAtom } from "../state/composer.ts";
import { followSessions } from "../state/follow-sessions.ts";
import { mainViewAtom } from "../state/navigation.ts";
import { agentSessionsAtom, listedSessionsAtom } from "../state/sessions.ts";
import { settingsAtom } from "../state/settings.ts";
import { createFakeCore, publishFakeCore } from "../testing/fake-core.ts";
import { createSessionAtom } from "./create-session.ts";

test("the unused session of a workspace isn't listed, and is reused as a new one unless it has a draft", async () => {
  publishFakeCore(createFakeCore());
  const store = createStore();
  followSessions(store);
  const press = (workspaceId: string) => store.set(createSessionAtom, { draft: true, workspaceId });
  const first = await press("a");
  const other = await press("b");
  expect([await press("a"), await press("b"), first === other]).toEqual([first, other, false]);
  expect([store.get(agentSessionsAtom).length, store.get(listedSessionsAtom)]).toEqual([2, []]);
  store.set(agentDraftsAtom, new Map([[first!, "先查一查"]]));
  expect(await press("a")).not.toBe(first);
});

test.each([
  ["used by phone", { stoppedByUser: false }],
  ["set to plan mode", { permissionMode: "plan" as const }],
  ["set to another reasoning level than new ones", { reasoningLevel: "max" as const }],
])("an unused session that was %s isn't reused as a new one", async (_, changes) => {
  const core = createFakeCore();
  publishFakeCore(core);
  const store = createStore();
  followSessions(store);
  store.set(settingsAtom, { defaultOpenAIThinkingLevel: "low" });
  const first = await store.set(createSessionAtom, { draft: true });
  core.emit("onAgentSessionsChanged", [{ ...core.data.sessions[0]!, ...changes }], []);
  expect(await store.set(createSessionAtom, { draft: true })).not.toBe(first);
});

test("the unsent content of a hidden session is moved to the next new one, unless that is created with a text", async () => {
  publishFakeCore(createFakeCore());
  const store = createStore();
  const text = { id: "file", filename: "clipboard-1.txt", mediaType: "text/plain", size: 60_000 };
  store.set(sessionPendingAttachmentsAtom, new Map([["hidden", [text]]]));
  const wish = await store.set(createSessionAtom, { draft: true, text: "帮我做个技能" });
  const id = await store.set(createSessionAtom, { draft: true });
  expect(store.get(agentDraftsAtom)).toEqual(new Map([[wish, "帮我做个技能"]]));
  expect(store.get(sessionPendingAttachmentsAtom)).toEqual(new Map([[id, [text]]]));
});

test("the texts of several hidden sessions are given back one by one", async () => {
  publishFakeCore(createFakeCore());
  const store = createStore();
  followSessions(store);
  store.set(
    agentDraftsAtom,
    new Map([
      ["hidden", "订会议室"],
      ["later", "写周报"],
    ]),
  );
  const ids = [
    await store.set(createSessionAtom, { draft: true }),
    await store.set(createSessionAtom, { draft: true }),
  ];
  expect(store.get(agentDraftsAtom)).toEqual(
    new Map([
      [ids[0], "写周报"],
      [ids[1], "订会议室"],
    ]),
  );
});

test("a new session isn't opened over a page that the person has opened meanwhile", async () => {
  publishFakeCore(createFakeCore());
  const store = createStore();
  store.set(mainViewAtom, "automations");
  expect(await store.set(createSessionAtom, { draft: true, isWanted: () => false })).toBeDefined();
  expect(store.get(mainViewAtom)).toBe("automations");
});

test("a new session is deleted again if the core refuses its specialist", async () => {
  const deleteAgentSession = vi.fn(async () => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.stubGlobal("pageBridge", {
    createAgentSession: async () => ({ id: "new" }),
    deleteAgentSession,
    agentMarket: { assignSessionSpecialist: () => Promise.reject(new Error("专员已停用")) },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(await createStore().set(createSessionAtom, { specialistId: "off" })).toBeUndefined();
  expect(deleteAgentSession).toHaveBeenCalledExactlyOnceWith("new");
});
