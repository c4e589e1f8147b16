import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { ChatSendInput } from "@velmora/shared/types/chat.ts";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type ScriptedStep, startModelServer } from "../../../../services/local/models/model-server.ts";
import { addCustomTool } from "../chat-tools/tool-settings.ts";
import { saveAttachment } from "../files/attachments.ts";
import { setPersonalRuntimeAuthorizer, setPersonalRuntimeReleaser } from "../models/channel-credentials.ts";
import { createChannel } from "../models/channel-manager.ts";
import { channelInput, officialCloud, useTestChannels } from "../models/test-channels.ts";
import { sendMessage } from "./chat-service.ts";
import { createConversation } from "./conversation-index.ts";
import { getConversationMessages } from "./conversation-messages.ts";
import { runReply, stopAllGenerations, stopGeneration } from "./running-replies.ts";

let data: ReturnType<typeof useTestChannels>;
let credentials: { issued: number; held: Set<string>; isRefused?: boolean };
beforeEach(() => {
  data = useTestChannels();
  credentials = { issued: 0, held: new Set() };
  setPersonalRuntimeAuthorizer(async () => {
    if (credentials.isRefused) throw new Error("refused");
    const credential = `key-${++credentials.issued}`;
    credentials.held.add(credential);
    return credential;
  });
  setPersonalRuntimeReleaser(async (credential) => void credentials.held.delete(credential));
});
afterEach(() => {
  vi.useRealTimers();
  data.remove();
  expect([...credentials.held]).toEqual([]);
});

async function openChat(...steps: ScriptedStep[]) {
  const model = await startModelServer(steps);
  onTestFinished(() => model.close());
  const channelId = createChannel(channelInput({ baseUrl: model.url }), officialCloud()).id;
  const conversationId = createConversation().id;
  const events: string[] = [];
  const page = { alive: () => true, send: (name: string) => void events.push(name.slice("chat:stream:".length)) };
  return {
    model,
    page,
    conversationId,
    ends: () => events.filter((name) => name === "complete" || name === "error"),
    hears: (name: string) => expect.poll(() => events, { timeout: 20_000 }).toContain(name),
    messages: () => getConversationMessages(conversationId),
    send(userMessage: string, more: Partial<ChatSendInput> = {}) {
      const input = { conversationId, channelId, modelId: "model-1", userMessage, ...more };
      return runReply(conversationId, (signals) => sendMessage(input, page, signals));
    },
  };
}

/** A tool "slow", which answers when `onCall` says so. */
async function addTool(onCall: (answer: () => void) => void): Promise<void> {
  const server = createServer((_request, response) => onCall(() => response.end("ok"))).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  const urlTemplate = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  addCustomTool({ id: "slow", name: "慢", description: "", params: [], httpConfig: { urlTemplate, method: "GET" } });
}
const CALL = { tools: [{ name: "slow", args: {} }] };

test.for<[how: string, step: ScriptedStep, end: string, reply: object | undefined]>([
  ["whole", { thinking: "想", text: "好" }, "complete", { content: "好", reasoning: "想" }],
  ["blank", { thinking: "想", text: " " }, "complete", undefined],
  [
    "refused",
    { status: 400, body: { error: { message: "温度太高" } } },
    "error",
    { content: "", stopped: true, error: "请求无效: 温度太高" },
  ],
  [
    "not paid for",
    { status: 402, body: { error: { message: "Insufficient Balance" } } },
    "error",
    { content: "", stopped: true, error: expect.stringContaining("个人可用额度不足") },
  ],
  [
    "broken off",
    { text: "半", pieceMs: 200, cut: true },
    "error",
    { content: "半", stopped: true, error: expect.any(String) },
  ],
  [
    "failed inside",
    { text: "半", error: { message: "过载" } },
    "error",
    { content: "半", stopped: true, error: "过载" },
  ],
])("a reply that is %s ends with one event, and is stored as such", async ([, step, end, reply]) => {
  const chat = await openChat(step);
  await chat.send("问");
  expect(chat.ends()).toEqual([end]);
  const stamp = { id: expect.any(String), createdAt: expect.any(Number), role: "assistant", model: "model-1" };
  expect(chat.messages()[1]).toEqual(reply && { ...stamp, ...reply });
});

test("a second send ends the first before it begins, and can be stopped itself", async () => {
  const chat = await openChat({ text: "一半", hang: true }, { thinking: "想", text: "二半", hang: true });
  const first = chat.send("一");
  await chat.hears("chunk");
  const second = chat.send("二");
  await first;
  await chat.hears("reasoning");
  await stopGeneration(chat.conversationId);
  await second;
  expect(chat.ends()).toEqual(["complete", "complete"]);
  expect(chat.messages().slice(0, 3)).toMatchObject([
    { content: "一" },
    { content: "一半", stopped: true },
    { content: "二" },
  ]);
});

test("a stop in the first moment keeps the message and asks no model", async () => {
  const chat = await openChat();
  await Promise.all([chat.send("问"), stopGeneration(chat.conversationId)]);
  expect([chat.ends(), chat.messages().length, chat.model.requests.length]).toEqual([["complete"], 1, 0]);
});

test("quitting stores the text without waiting for a tool, also when the page is gone", async () => {
  const called = Promise.withResolvers();
  await addTool(called.resolve);
  const chat = await openChat({ text: "我查一下", ...CALL });
  chat.page.alive = () => false;
  void chat.send("问");
  await called.promise;
  await stopAllGenerations();
  expect([chat.ends(), chat.messages()[1]]).toMatchObject([[], { content: "我查一下", stopped: true }]);
});

test("a reply that outlasts its credential goes on with a new one", async () => {
  await addTool((answer) => {
    vi.setSystemTime(Date.now() + 11 * 60_000);
    answer();
  });
  const chat = await openChat(CALL, { text: "好" });
  await chat.send("问");
  expect(chat.model.requests.map(({ headers }) => headers.authorization)).toEqual(["Bearer key-1", "Bearer key-2"]);
  expect(chat.messages()[1]!.toolActivities).toMatchObject([{ type: "start" }, { type: "result", result: "ok" }]);
});

test("sending again cuts nothing while it is refused, and then heeds the dividers that are left", async () => {
  const chat = await openChat({ text: "答一" }, { text: "答二" }, { text: "答三" });
  await chat.send("问一");
  await chat.send("问二");
  const [, first, question, second] = chat.messages().map(({ id }) => id);
  const { conversationId } = chat;
  const broken = saveAttachment({ conversationId, filename: "坏.pdf", mediaType: "application/pdf", data: "AAAA" });
  const again = {
    replaceFromMessageId: question,
    contextDividers: [first!, second!],
    attachments: [broken.attachment],
  };
  credentials.isRefused = true;
  await chat.send("改问", again);
  expect([chat.ends().at(-1), chat.messages().length]).toEqual(["error", 4]);

  credentials.isRefused = false;
  await chat.send("改问", again);
  expect(chat.messages().map(({ content }) => content)).toEqual(["问一", "答一", "改问", "答三"]);
  const told = JSON.stringify(chat.model.requests.at(-1)!.body);
  expect([told.includes("问一"), told.includes("[文件内容提取失败: ")]).toEqual([false, true]);
});
