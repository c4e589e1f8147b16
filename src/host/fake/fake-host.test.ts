import { expect, test, vi } from "vitest";
import type { Port } from "../host.ts";
import { createFakeHost } from "./fake-host.ts";

test("a request crosses like a real one: copies in and out, absent told from null, errors as text", async () => {
  const host = createFakeHost();
  const kept = { list: [1] };
  host.channel.handle("echo", (from, ...args) => [from.window.id, args.length, ...args]);
  host.channel.handle("keep", () => kept);
  host.channel.handle("fail", () => {
    throw new TypeError("坏了");
  });

  expect(await host.call("echo", undefined, null)).toStrictEqual([1, 2, undefined, null]);
  expect(await host.call("keep")).not.toBe(kept);
  await expect(host.call("fail")).rejects.toThrow("Error invoking remote method 'fail': TypeError: 坏了");
  await expect(host.call("nobody")).rejects.toThrow("Error invoking remote method 'nobody': Error: ");
  expect(() => host.channel.handle("echo", () => {})).toThrow("echo");
});

test("a played process speaks through ports that were handed to it, until it is killed", async () => {
  const host = createFakeHost();
  host.utility.onFork = (inside) => {
    inside.onMessage((value, [port]) => {
      port!.on("message", (question) => port!.post([value, question]));
      port!.start();
    });
  };
  const child = host.utility.fork("agent.ts", { name: "Agent", env: {} });
  const [mine, theirs] = host.utility.createChannel();
  const answers: unknown[] = [];
  const gone = vi.fn();
  mine.on("message", (value) => answers.push(value));
  mine.on("close", gone);
  mine.start();
  mine.post("early");
  child.post("hello", [theirs as Port]);
  mine.post(undefined);

  await expect
    .poll(() => answers)
    .toStrictEqual([
      ["hello", "early"],
      ["hello", undefined],
    ]);
  child.kill();
  await expect.poll(() => gone).toHaveBeenCalled();
  expect(host.utility.processes[0]!.killed).toBe(true);
});
