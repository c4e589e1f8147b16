// What the bots do by the clock.
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakePower } from "../../../host/fake/fake-power.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { createBridgeLog } from "./bridge-log.ts";
import { BridgeRegistry } from "./bridge-registry.ts";
import { sendOnceOnline } from "./platform-requests.ts";
import { RecentIds } from "./recent-ids.ts";
import { StrangerReplies } from "./sender-gate.ts";
import type { WeChatUpdates } from "./wechat-client.ts";
import { loadWeChatCursor } from "./wechat-config.ts";
import { loginByQrCode } from "./wechat-login.ts";
import { WeChatPoll } from "./wechat-poll.ts";

const MINUTE = 60_000;
const log = createBridgeLog("test");

let data: ReturnType<typeof useTestDataRoot>;
beforeEach(() => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  vi.useFakeTimers({ now: 0 });
  data = useTestDataRoot();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  data.remove();
});

test("the health check recovers what has failed; after an unlock everything is renewed twice", async () => {
  const recovered: string[] = [];
  const registry = new BridgeRegistry();
  for (const name of ["failed", "healthy", "off"]) {
    registry.registerBridge({
      name,
      shouldAutoStart: () => name !== "off",
      needsRecovery: () => name !== "healthy",
      start: async () => {},
      stop() {},
      async recover() {
        recovered.push(`${name} ${Date.now()}`);
        if (name === "failed") throw new Error("still no network");
      },
    });
  }
  const power = createFakePower();
  registry.startBridgeSelfHealing(power);
  registry.startBridgeSelfHealing(power);
  power.emit("unlock");
  await vi.advanceTimersByTimeAsync(MINUTE);
  power.emit("resume");
  await vi.advanceTimersByTimeAsync(2000);
  registry.stopBridgeSelfHealing();
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(recovered.join()).toBe(
    "failed 1500,healthy 1500,failed 10000,healthy 10000,failed 60000,failed 61500,healthy 61500",
  );
});

test("an answer goes out once when the network is back after a night, but not again if it may have arrived", async () => {
  const morning = 8 * 60 * MINUTE;
  const { signal } = new AbortController();
  const send = vi.fn(async () => {
    if (Date.now() < morning) throw Object.assign(new Error("no network"), { code: "ENOTFOUND" });
    return "sent";
  });
  const sent = sendOnceOnline(send, signal);
  await vi.advanceTimersByTimeAsync(morning + MINUTE);
  expect(await sent).toBe("sent");
  const cutOff = vi.fn(() => Promise.reject(Object.assign(new Error("cut off"), { code: "ECONNRESET" })));
  await expect(sendOnceOnline(cutOff, signal)).rejects.toThrow("cut off");
  expect(cutOff).toHaveBeenCalledOnce();
});

test("WeChat's poll backs off after every kind of failure, and gives up only when the login has expired", async () => {
  const busy = { ret: -1, errcode: 500 };
  const expired = { errcode: -14 };
  const stuck = { ret: 0, get_updates_buf: "next", msgs: [{ message_id: "stuck" }, { message_id: "after" }] };
  const answers: (WeChatUpdates | Error)[] = [
    busy,
    new Error("offline"),
    {},
    busy,
    busy,
    busy,
    stuck,
    busy,
    expired,
    expired,
  ];
  const askedAt: number[] = [];
  const handled: string[] = [];
  const contacts: boolean[] = [];
  const poll = new WeChatPoll({
    client: {
      async getUpdates() {
        const answer = answers[askedAt.push(Date.now() / 1000) - 1]!;
        if (answer instanceof Error) throw answer;
        return answer;
      },
    },
    async handle({ message_id: id }) {
      handled.push(`${id} ${loadWeChatCursor()}`);
      if (id === "stuck") await new Promise(() => {});
    },
    async handOver() {
      handled.push(`handed over ${loadWeChatCursor()}`);
    },
    onContact: (isReached) => void (isReached !== contacts.at(-1) && contacts.push(isReached)),
    stopped: new AbortController().signal,
    log,
  });
  const end = poll.run().catch(String);
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(askedAt.slice(1).map((at, index) => at - askedAt[index]!)).toEqual([3, 6, 12, 24, 48, 60, 90, 3, 5]);
  expect(handled).toEqual(["stuck ", "after ", "handed over next"]);
  expect(await end).toBe("Error: 微信会话已过期，请重新扫码登录");
  expect(contacts).toEqual([false, true, false, true]);
});

test("a WeChat login ends if nobody types the digits that it asks for", async () => {
  const answer = { qrcode: "code", qrcode_img_content: "code", status: "need_verifycode" };
  vi.spyOn(globalThis, "fetch").mockImplementation(async () => Response.json(answer));
  const asked = Promise.withResolvers<void>();
  const askDigits = () => {
    asked.resolve();
    return new Promise<string>(() => {});
  };
  const login = loginByQrCode(new AbortController().signal, { onCode() {}, onScanned() {}, askDigits });
  const ended = expect(login).rejects.toThrow("二维码已过期");
  await asked.promise;
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  await ended;
});

test("a stranger is told his id at most once a minute", () => {
  const replies = new StrangerReplies();
  const told = [0, MINUTE - 1, 1].map((wait) => {
    vi.advanceTimersByTime(wait);
    return replies.next("zhou") !== undefined;
  });
  expect(told).toEqual([true, false, true]);
});

test("a message that is delivered again hours later is recognised behind all that a busy group has written since", () => {
  const ids = new RecentIds();
  for (let count = 0; count < 1000; count++) ids.add(`${count}`);
  expect([ids.add("0"), ids.add("new")]).toEqual([false, true]);
});
