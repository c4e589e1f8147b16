import { createAssistantMessageEventStream } from "@earendil-works/pi-ai";
import { isTransientNetworkError } from "@velmora/shared/utils/errors/error-patterns.ts";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { AssistantMessage, Model, StreamFn, TranscriptContext } from "../../agent-loop/agent-loop.ts";
import { failedMessage } from "./failed-message.ts";
import { endSilenceAfterSleep } from "./silence-after-sleep.ts";

const model = { id: "m1", api: "openai-completions", provider: "p" } as Model<string>;
const HOUR = 3_600_000;

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

/** A model that answers in pieces, each after its time in seconds, unless its request is aborted. */
function ask(...secondsOfPieces: number[]) {
  const answer = { role: "assistant", content: [], stopReason: "stop" } as unknown as AssistantMessage;
  const slow: StreamFn = (_model, _context, options) => {
    const events = createAssistantMessageEventStream();
    const end = (message: AssistantMessage) => {
      if (message.stopReason === "stop") events.push({ type: "done", reason: "stop", message });
      else events.push({ type: "error", reason: "aborted", error: message });
      events.end(message);
    };
    options?.signal?.addEventListener("abort", () => end(failedMessage(model, "aborted", "Request was aborted")));
    for (const seconds of secondsOfPieces) {
      const piece = { type: "text_delta", contentIndex: 0, delta: "字", partial: answer } as const;
      setTimeout(() => (seconds === secondsOfPieces.at(-1) ? end(answer) : events.push(piece)), seconds * 1000);
    }
    return events;
  };
  const layered = endSilenceAfterSleep(slow, createAssistantMessageEventStream);
  return (async () => (await layered(model, {} as TranscriptContext)).result())();
}

test("a model that is silent after the computer has slept is asked again as after a loss of the network", async () => {
  const waiting = ask(300);
  await vi.advanceTimersByTimeAsync(10_000);
  vi.setSystemTime(Date.now() + HOUR);
  await vi.advanceTimersByTimeAsync(36_000);
  const { stopReason, errorMessage } = await waiting;
  expect([stopReason, isTransientNetworkError(errorMessage)]).toEqual(["error", true]);
});

test("an answer that goes on after a short sleep is left alone, and so is a slow one without any", async () => {
  const [goesOn, slow] = [ask(25, 50, 90), ask(290)];
  await vi.advanceTimersByTimeAsync(200_000);
  expect((await goesOn).stopReason).toBe("stop");
  await vi.advanceTimersByTimeAsync(100_000);
  expect((await slow).stopReason).toBe("stop");

  const speaking = ask(30, 60, 90);
  await vi.advanceTimersByTimeAsync(10_000);
  vi.setSystemTime(Date.now() + HOUR);
  await vi.advanceTimersByTimeAsync(90_000);
  expect((await speaking).stopReason).toBe("stop");
});
