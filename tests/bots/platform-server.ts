// A small server that simulates Feishu, DingTalk and WeChat for the real SDKs. It sends messages, records what it
// receives, and can reject requests. The program finds it with VELMORA_BOT_TEST_ORIGIN:
//
//   await using platforms = await startPlatformServer();
//   await using app = await launchApp({ env: { VELMORA_BOT_TEST_ORIGIN: platforms.origin } });
//   platforms.feishu.say("你好");
//   await expect.poll(() => platforms.feishu.shown()).toContain(…);
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { WebSocketServer } from "ws";
import { DingTalkPlatform } from "./dingtalk-platform.ts";
import { FeishuPlatform } from "./feishu-platform.ts";
import type { Call, Ground } from "./platform.ts";
import { WeChatPlatform } from "./wechat-platform.ts";

export async function startPlatformServer() {
  const server = createServer();
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const files: Ground["files"] = new Map();
  const ground = { origin, files };
  const platforms = {
    feishu: new FeishuPlatform(ground),
    dingtalk: new DingTalkPlatform(ground),
    wechat: new WeChatPlatform(ground),
  };
  /** All requests in the format "METHOD /path". */
  const requests: string[] = [];
  /**
   * Functions that replace responses, by a part of "METHOD /path". If a function returns undefined, the platform
   * responds normally.
   */
  const overrides = new Map<string, (call: Call) => unknown>();

  server.on("request", async (request, response) => {
    const url = new URL(request.url!, origin);
    const raw = await text(request);
    const body = raw.startsWith("{") ? JSON.parse(raw) : Object.fromEntries(new URLSearchParams(raw));
    const call = {
      route: `${request.method} ${url.pathname}`,
      query: url.searchParams,
      headers: request.headers,
      body,
      response,
    };
    requests.push(call.route);
    let answer = await [...overrides].find(([part]) => call.route.includes(part))?.[1](call);
    for (const platform of Object.values(platforms)) answer ??= await platform.answer(call);
    send(response, answer);
  });
  const sockets = new WebSocketServer({ server });
  sockets.on("connection", (socket, { url }) =>
    (url!.startsWith("/feishu") ? platforms.feishu : platforms.dingtalk).join(socket),
  );

  return {
    origin,
    ...platforms,
    files,
    requests,
    overrides,
    /** Makes the platforms unreachable until the returned function is called. */
    async goOffline(): Promise<() => void> {
      const { port } = server.address() as AddressInfo;
      const closed = once(server, "close");
      server.close();
      for (const socket of sockets.clients) socket.terminate();
      server.closeAllConnections();
      await closed;
      return () => void server.listen(port, "127.0.0.1");
    },
    count: (part: string) => requests.filter((route) => route.includes(part)).length,
    async [Symbol.asyncDispose]() {
      for (const socket of sockets.clients) socket.terminate();
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/** A number is sent as a status code, and a function writes the response itself. */
function send(response: ServerResponse, answer: unknown = 404): void {
  if (typeof answer === "function") answer(response);
  else if (typeof answer === "number") response.writeHead(answer).end("refused");
  else if (answer instanceof Uint8Array) response.end(answer);
  else response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer));
}
