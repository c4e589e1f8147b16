import { expect, test, vi } from "vitest";
import { openTestWorld } from "../orchestrator/test-agent-services.ts";
import { reply } from "../orchestrator/test-scripted-adapter.ts";
import { runForChat } from "./chat-run.ts";
import { LastWords } from "./chat-waits.ts";

test("a chat whose cut-off run can't go on is told why, and how to give it up", async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  using world = openTestWorld({ scripts: [reply("好")] });
  const sessionId = world.newSession();
  const needs = { agents: world, getMainWindow: () => null, lastWords: new LastWords() };
  const ask = (text: string) => runForChat(needs, world.message(sessionId, text), { said: text, follow() {} });
  world.sessions.updateAgentSessionMeta(sessionId, {
    durablePending: true,
    durableInput: { channelId: "gone", modelId: "m1" },
  });
  expect(await ask("在吗")).toEqual({
    status: "failed",
    error: expect.stringMatching(/模型[\s\S]*发送 \/stop 放弃它/),
  });
  await world.agent.stopAgent(sessionId);
  expect(await ask("在吗")).toEqual({ status: "finished" });
});
