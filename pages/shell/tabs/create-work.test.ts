import { createStore } from "jotai";
import { expect, onTestFinished, test, vi } from "vitest";
import { createWorkAtom } from "./create-work.ts";

test("a work whose specialist is refused is removed again", async () => {
  const deleteAgentSession = vi.fn(async () => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.stubGlobal("pageBridge", {
    createAgentSession: async () => ({ id: "new" }),
    deleteAgentSession,
    agentMarket: { assignSessionSpecialist: () => Promise.reject(new Error("专员已停用")) },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(await createStore().set(createWorkAtom, { specialistId: "off" })).toBeUndefined();
  expect(deleteAgentSession).toHaveBeenCalledExactlyOnceWith("new");
});
