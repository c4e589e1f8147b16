import { describe, expect, test } from "vitest";
import { createQueryStream, type MessageSink } from "./query-stream.ts";
import { mergeRuntimeEnv } from "./runtime-env.ts";
import { startUtilityProcessWithRetry } from "./start-utility-process.ts";

describe("the stream of a query", () => {
  function open() {
    const log: string[] = [];
    let sink!: MessageSink<number>;
    const stream = createQueryStream<number>({
      start(created) {
        sink = created;
        log.push("start");
      },
      cleanUp: async () => void log.push("clean up"),
    });
    return { stream, log, sink: () => sink };
  }

  test("starts with its reader, and tells what came before a failure", async () => {
    const { stream, log, sink } = open();
    expect(log).toEqual([]);
    const first = stream.next();
    sink().push(1);
    sink().push(2);
    sink().fail(new Error("broken"));
    sink().push(3);
    expect(await first).toEqual({ done: false, value: 1 });
    expect(await stream.next()).toEqual({ done: false, value: 2 });
    await expect(stream.next()).rejects.toThrow("broken");
    expect(await stream.next()).toEqual({ done: true, value: undefined });
    expect(log).toEqual(["start", "clean up"]);
  });

  test("can be left while it waits, or before it began", async () => {
    const { stream, log, sink } = open();
    const waiting = stream.next();
    await stream.return!();
    sink().push(1);
    expect((await waiting).done).toBe(true);
    expect((await stream.next()).done).toBe(true);
    expect(log).toEqual(["start", "clean up"]);

    const unread = open();
    await unread.stream.return!();
    expect((await unread.stream.next()).done).toBe(true);
    expect(unread.log).toEqual([]);
  });
});

test.each([
  [
    { Path: "a", PATH: "b", Home: "c" },
    { PATH: "d", HOME: "e" },
    { PATH: "d", Home: "c", HOME: "e" },
  ],
  [{ http_proxy: "a" }, { HTTP_PROXY: "b", http_proxy: "b" }, { HTTP_PROXY: "b", http_proxy: "b" }],
  [{ A: undefined, B: "b" }, undefined, { B: "b" }],
])("%j under %j is %j", (base, override, merged) => {
  expect(mergeRuntimeEnv(base, override)).toEqual(merged);
});

test("other work passes between the starts of two processes", async () => {
  const seen: string[] = [];
  const work = () => {
    seen.push("other work");
    next = setImmediate(work);
  };
  let next = setImmediate(work);
  const start = () => void seen.push("start");
  await Promise.all([1, 2, 3].map(() => startUtilityProcessWithRetry({ start, shouldGoOn: () => true })));
  clearImmediate(next);
  expect(seen.join(", ")).toBe("other work, start, other work, start, other work, start");
});

describe("a process that can't be started", () => {
  const notConnected = Object.assign(new Error("write"), { code: "ENOTCONN" });

  function start(error: Error, platform: NodeJS.Platform, shouldGoOn = () => true) {
    const delays: number[] = [];
    const attempt = () => {
      throw error;
    };
    const sleep = async (ms: number) => void delays.push(ms);
    const result = startUtilityProcessWithRetry({ start: attempt, shouldGoOn, platform, sleep });
    return result.catch((failure: Error & { code?: string }) => ({ delays, code: failure.code, cause: failure.cause }));
  }

  test("is tried again only for the failure that passes by itself", async () => {
    expect(await start(notConnected, "win32")).toMatchObject({ delays: [25, 100], code: "ENOTCONN" });
    expect(await start(notConnected, "linux")).toMatchObject({ delays: [] });
    expect(await start(new Error("no file"), "win32")).toMatchObject({ delays: [] });
  });

  test("is given up when nobody wants it any more", async () => {
    let asked = 0;
    const result = await start(notConnected, "win32", () => ++asked < 2);
    expect(result).toMatchObject({ delays: [25], code: "UTILITY_PROCESS_START_CANCELLED", cause: notConnected });
  });
});
