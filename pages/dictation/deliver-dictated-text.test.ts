import { createStore } from "jotai";
import { afterEach, expect, test, vi } from "vitest";
import { agentDraftsAtom } from "../state/composer.ts";
import { activeTabAtom, activeTabIdAtom, tabsAtom } from "../state/tabs.ts";
import { createFakeCore, publishFakeCore } from "../testing/fake-core.ts";
import { deliverDictatedText } from "./deliver-dictated-text.ts";

afterEach(() => void vi.unstubAllGlobals());

test("text that is dictated while the manual is open is put into a new session", async () => {
  vi.stubGlobal("window", new EventTarget());
  publishFakeCore(createFakeCore());
  const store = createStore();
  store.set(tabsAtom, [{ id: "manual", type: "tutorial", sessionId: "manual", title: "使用手册" }]);
  store.set(activeTabIdAtom, "manual");
  deliverDictatedText(store, " 买两斤苹果 ");
  await expect.poll(() => store.get(activeTabAtom)?.type).toBe("agent");
  expect(store.get(agentDraftsAtom).get(store.get(activeTabAtom)!.sessionId)).toBe("买两斤苹果");
});
