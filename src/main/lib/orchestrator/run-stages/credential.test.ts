import { expect, onTestFinished, test, vi } from "vitest";
import { RunCredential } from "./credential.ts";

test.each([
  ["a person's message", false, 4, 60],
  ["a scheduled run, which nobody would repeat", true, 540, 1200],
])("%s waits for a cloud that is away, but not for ever", async (_what, isUnattended, awaySeconds, tooLong) => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const openAfter = (seconds: number) => {
    const back = Date.now() + seconds * 1000;
    const authorize = async () => {
      if (Date.now() < back) throw new TypeError("fetch failed");
      return "key";
    };
    return new RunCredential(
      authorize,
      async () => {},
      async (ms) => void vi.advanceTimersByTime(ms),
    ).open({ isUnattended });
  };
  expect(await openAfter(awaySeconds)).toBe("key");
  await expect(openAfter(tooLong)).rejects.toThrow("fetch failed");
});
