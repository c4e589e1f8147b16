// A work with the models of each maker, from the local service to a stand-in that refuses what the real one refuses: rounds of
// tools with thoughts between them, a picture, a pause, a summary, another maker's model and back, and a child's work. Beside
// it a chat with a search, and its title.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import type { ModelProtocol } from "../../services/local/models/model-protocols.ts";
import {
  type ModelServer,
  type ModelStep,
  type ScriptedStep,
  startModelServer,
} from "../../services/local/models/model-server.ts";
import { type ModelFamily, toolsOf } from "../../services/local/models/provider-rules.ts";
import { PiAgentAdapter } from "../../src/main/lib/adapters/pi-agent-adapter.ts";
import { sendMessage } from "../../src/main/lib/chat/chat-service.ts";
import { generateTitle } from "../../src/main/lib/chat/chat-title.ts";
import { createConversation } from "../../src/main/lib/chat/conversation-index.ts";
import { getConversationMessages } from "../../src/main/lib/chat/conversation-messages.ts";
import { runReply } from "../../src/main/lib/chat/running-replies.ts";
import { connectDelegation } from "../../src/main/lib/delegation/connect-delegation.ts";
import { LiveDelegations } from "../../src/main/lib/delegation/delegation-records.ts";
import * as credentials from "../../src/main/lib/models/channel-credentials.ts";
import * as channelManager from "../../src/main/lib/models/channel-manager.ts";
import { authorizeOfficialModel } from "../../src/main/lib/models/model-account.ts";
import { installSecureStorage } from "../../src/main/lib/models/safe-storage.ts";
import { openTestWorld, until, WORKSPACE } from "../../src/main/lib/orchestrator/test-agent-services.ts";
import { createTestRunTools } from "../../src/main/lib/tools/test-run-tools.ts";
import { writeWorkspaces } from "../../src/main/lib/workspaces/workspace-index.ts";
import { DesktopAccount } from "../../src/personal/desktop-account.ts";
import { openPersonalService, registerIn } from "../../src/personal/test-personal-service.ts";

const FAMILIES: [family: ModelFamily, protocol: ModelProtocol, dialect: string | undefined, model: string][] = [
  ["gpt", "openai-responses", "openai", "gpt-6.2-sol"],
  // Behind a relay.
  ["gpt", "openai", undefined, "gpt-5.6-sol"],
  ["claude", "anthropic", "anthropic", "claude-opus-5-5"],
  ["claude", "anthropic", "anthropic", "claude-haiku-4-5"],
  ["deepseek", "openai", "deepseek", "deepseek-flash"],
  ["kimi", "openai", "moonshotai-cn", "kimi-k3"],
  ["kimi", "openai", "moonshotai-cn", "kimi-k2.7-code"],
  ["glm", "openai", "zai", "glm-5.3"],
  ["qwen", "openai", "qwen-token-plan", "qwen3.8-max"],
  ["minimax", "anthropic", "minimax-cn", "MiniMax-M4"],
  ["gemini", "openai", "google", "gemini-3.8-flash"],
  ["mistral", "openai", "mistral", "mistral-large-4"],
  ["local", "openai", undefined, "my-model:8b"],
];

const DELEGATE = "mcp__collaboration__delegate_agent";
const thinking = "Let me see.";
const call = (name: string, args: object): ModelStep => ({ thinking, tools: [{ name, args }] });

test("no maker refuses a request", { timeout: 240_000 }, async () => {
  for (const method of ["log", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  const servers: ModelServer[] = [];
  const providers: object[] = [];
  for (const [family, protocol, dialect, model] of FAMILIES) {
    const server = await startModelServer([], { family });
    servers.push(server);
    providers.push({ protocol, dialect, base_url: `${server.url}/v1`, api_key: "secret-key-1", models: [model] });
  }

  const service = await openPersonalService();
  writeFileSync(join(service.root, "local-service/models.json"), JSON.stringify({ providers }));
  vi.stubEnv("VELMORA_PERSONAL_API_URL", service.origin);
  vi.stubEnv("VELMORA_PERSONAL_RUNTIME_ROOT", service.root);
  installSecureStorage(service.host.secrets);
  await registerIn(service.account());
  using world = openTestWorld({ adapter: new PiAgentAdapter(), root: service.root });
  Object.assign(world.services.models, channelManager, credentials);
  const delegations = new LiveDelegations();
  Object.assign(world.services.tools, { buildPiBuiltinTools: createTestRunTools(service.host, delegations) });
  world.services.hooks.delegation = connectDelegation(world.events, delegations);
  world.services.models.authorizeOfficialModel = authorizeOfficialModel;
  await new DesktopAccount().open(service.root, service.desktopServices());
  // The account has a data folder of its own.
  writeWorkspaces([WORKSPACE]);
  const channelOf = (model: string) => channelManager.listChannels().find(({ models }) => models[0]?.id === model)!;

  for (const [index, [, protocol, , model]] of FAMILIES.entries()) {
    const server = servers[index]!;
    const other = (index + 1) % FAMILIES.length;
    const id = world.newSession({ workspaceId: WORKSPACE.id });
    const send = (text: string, modelId = model, sessionId = id) =>
      world.send(sessionId, text, { channelId: channelOf(modelId).id, modelId });
    const expectAnswer = (text: string, sessionId = id) =>
      expect.soft(world.transcript(sessionId).at(-2), model).toBe(`assistant: thinking${text}`);
    const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } });
    await picture.png().toFile(join(world.sessions.resolveAgentCwd(WORKSPACE, id)!, "a.png"));

    server.push({ thinking, text: "Noted." });
    await send("words ".repeat(20_000));
    const rounds = [call("read", { path: "a.png" }), call("bash", { command: "sleep 30" }), call("ls", {})];
    server.push(...rounds, { thinking, text: "Seen." });
    const run = send("look ".repeat(20_000));
    const isWaiting = () => JSON.stringify(world.agent.getLiveAgentSessionSDKMessages(id)).includes("sleep 30");
    await until(() => isWaiting() || server.requests.some(({ refusal }) => refusal));
    await world.agent.pauseAgent(id);
    await run;
    await world.agent.resumeAgent(id, world.page);
    expectAnswer("Seen.");
    // Nothing before a thought has changed, or its maker would leave it out.
    expect
      .soft(
        server.requests.filter(({ droppedThoughts }) => droppedThoughts),
        model,
      )
      .toEqual([]);

    server.push({ thinking, text: "A summary." });
    await send("/compact");
    servers[other]!.push(call("ls", {}), { thinking, text: "Me, too." });
    await send("and you?", FAMILIES[other]![3]);
    expectAnswer("Me, too.");
    server.push({ thinking, text: "Here I am." }, { thinking, text: "A copy." });
    await send("and you?");
    expectAnswer("Here I am.");

    const { uuid } = world.sessions.getAgentSessionSDKMessages(id).findLast(({ type }) => type === "assistant")!;
    const fork = await world.sessions.forkAgentSession({ sessionId: id, upToMessageUuid: uuid! });
    await send("go on", model, fork.id);
    expectAnswer("A copy.", fork.id);
    const told = JSON.stringify(server.requests.at(-1)!.body);
    for (const text of ["A summary.", thinking]) expect.soft(told, model).toContain(text);

    const parent = [call("mcp__collaboration__wait_for_delegations", {}), { thinking, text: "It is done." }];
    const either: ScriptedStep = ({ body }) =>
      toolsOf({ protocol, body }).some(({ name }) => name === DELEGATE) ? parent.shift()! : { thinking, text: "Done." };
    server.push(call(DELEGATE, { task: "Count the files" }), either, either, either);
    await send("let somebody count");
    expectAnswer("It is done.");
    expect.soft(server.pending(), model).toBe(0);

    server.push(call("web_search", { query: "news" }), { thinking, text: "Found." }, { thinking, text: "The news" });
    const conversationId = createConversation().id;
    const question = { conversationId, channelId: channelOf(model).id, modelId: model, userMessage: "What is new?" };
    const page = { alive: () => false, send() {} };
    await runReply(conversationId, (signals) => sendMessage({ ...question, thinkingEnabled: true }, page, signals));
    expect.soft(getConversationMessages(conversationId).at(-1), model).toMatchObject({ content: "Found." });
    expect.soft(await generateTitle(question), model).toBe("The news");
  }
  const refusals = servers.flatMap(({ requests }) =>
    requests.flatMap(({ refusal, path }) => (refusal ? [path, refusal] : [])),
  );
  expect(refusals).toEqual([]);
  for (const server of servers) await server.close();
});
