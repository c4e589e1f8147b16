// The phone's page, with a relay and a desktop that are only played.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { RemoteControlFrame, RemoteMethods } from "@velmora/shared/types/remote-control.ts";
import type { WebSocketRoute } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { servePhonePage } from "../../services/local/phone/phone-page.ts";
import { launchPhones } from "../road/phone.ts";

const LISTING = {
  sessions: [{ id: "1", title: "对账", updatedAt: 1, running: true, waiting: true }],
  workspaces: [],
  deviceName: "电脑",
  appVersion: "1",
};
const TRANSCRIPT: RemoteMethods["get_transcript"]["result"] = {
  items: Array.from({ length: 60 }, (_, index) => ({ id: `assistant:${index}`, kind: "assistant", text: "核对中" })),
  running: true,
  interrupted: false,
  title: "对账",
  pending: [
    {
      requestId: "q",
      sessionId: "1",
      kind: "ask_user",
      questions: [{ question: "按哪个月？", header: "", options: [] }],
    },
  ],
};

/** Opens the session "对账". The page has the given style, as its server sends it if there is none. */
async function openSession({ changeStyle = (style: string) => style } = {}) {
  const server = createServer(({ method, url }, response) => servePhonePage(method, url!, response)).listen(0);
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const phone = await (await launchPhones())("about:blank");
  const line = { isSilent: false };
  const send = (socket: WebSocketRoute, frame: RemoteControlFrame) => socket.send(JSON.stringify(frame));
  await phone.routeWebSocket(/phone-relay/, (socket) =>
    socket.onMessage((text) => {
      const frame: RemoteControlFrame = JSON.parse(String(text));
      if (line.isSilent) return;
      if (frame.type === "auth_init") send(socket, { type: "auth_ack", pair_status: "matched" });
      if (frame.type === "pair_status_query") send(socket, { type: "pair_status_ack", pair_status: "matched" });
      if (frame.type !== "data" || frame.payload.velmora_type !== "request") return;
      const { id, request } = frame.payload;
      const result = request.method === "get_transcript" ? TRANSCRIPT : LISTING;
      send(socket, { type: "data", payload: { velmora_type: "response", id, ok: true, result } });
    }),
  );
  await phone.route("**/style.css", async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: changeStyle(await response.text()) });
  });
  await phone.clock.install();
  await phone.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/phone/#sid=a&key=b`);
  await phone.getByRole("button", { name: "对账" }).tap();
  await phone.getByText("按哪个月？").waitFor();
  return { phone, line };
}

test("without a network, a message that was sent is given up in ten seconds, and the page says what to look at", async () => {
  const { phone, line } = await openSession();
  line.isSilent = true;
  await phone.getByLabel("消息").fill("好了吗");
  const send = phone.getByRole("button", { name: "发送" });
  await send.tap();
  await expect.poll(() => send.isEnabled()).toBe(false);
  await phone.clock.runFor(10_000);
  await phone.getByText("连不上电脑：请看手机有没有网络").waitFor();
  expect([await send.isEnabled(), await phone.getByLabel("消息").inputValue()]).toEqual([true, "好了吗"]);
});

test("in older browsers a question is seen, and two lines of each text box", async () => {
  const { phone } = await openSession({
    changeStyle: (style) => style.replaceAll(/[\w-]+: \d+dvh;/g, "").replaceAll("field-sizing", "unknown"),
  });
  const inView = phone.getByText("按哪个月？").evaluate((question) => {
    const { top, bottom } = question.getBoundingClientRect();
    return top >= 0 && bottom <= innerHeight;
  });
  expect(await inView).toBe(true);
  const heights = phone
    .locator("textarea")
    .evaluateAll((boxes) => boxes.map((box) => (box as HTMLElement).offsetHeight));
  expect(await heights).toEqual([68, 68]);
});
