import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { createAssistantMessageEventStream } from "@earendil-works/pi-ai";
import sharp from "sharp";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type {
  Api,
  AssistantMessage,
  Model,
  SimpleStreamOptions,
  StreamFn,
  TranscriptContext,
} from "../../agent-loop/agent-loop.ts";
import { failedMessage } from "./failed-message.ts";
import { type MediaStreamContext, withMediaLinks } from "./media-stream.ts";

const model = { id: "m1", api: "openai-completions", input: ["text", "image"], maxTokens: 64_000 } as Model<Api>;
const MINUTE = 60_000;

let dataDir: string;
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), "media-stream-"));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(dataDir, { recursive: true });
  });
});

interface Look {
  pictures: number;
  options: SimpleStreamOptions;
}

/**
 * Asks about five pictures. `answer` says what the model answers when it is shown some: a text, or an error. After each of
 * these minutes it thinks a little; without any it says nothing. In the first minutes of an `outage` every request fails, and that of
 * the work is repeated.
 */
async function ask(
  answer: (look: Look) => { text?: string; error?: string; minutes?: number[] },
  { asked = model, outage = 0, ...context }: Partial<MediaStreamContext> & { asked?: Model<Api>; outage?: number } = {},
) {
  const looks: Look[] = [];
  let isAsked = false;
  const restored = Date.now() + outage * MINUTE;
  const provider: StreamFn = (_model, { messages }, options = {}) => {
    const events = createAssistantMessageEventStream();
    isAsked = true;
    const end = (message: AssistantMessage) => {
      isAsked = false;
      if (message.stopReason === "error" || message.stopReason === "aborted") {
        events.push({ type: "error", reason: message.stopReason, error: message });
      } else events.push({ type: "done", reason: "stop", message });
      events.end(message);
    };
    const said = (text = "") => ({ ...failedMessage(model, "error", ""), content: [{ type: "text" as const, text }] });
    options.signal?.addEventListener("abort", () => end(failedMessage(model, "aborted", "Request was aborted")));
    const isWork = messages.some((message) => message.role === "system" && message.toolsAdded?.length);
    const blocks = messages.flatMap(({ content }) => (Array.isArray(content) ? (content as { type: string }[]) : []));
    const look = { pictures: blocks.filter(({ type }) => type === "image").length, options };
    if (!isWork) looks.push(look);
    const reply = (): ReturnType<typeof answer> => {
      if (Date.now() < restored) return { error: "503 Service Unavailable", minutes: [0.5] };
      return isWork ? { text: JSON.stringify(messages) } : answer(look);
    };
    const { text, error, minutes = [0] } = reply();
    const partial = said();
    for (const minute of minutes) {
      const isLast = minute === minutes.at(-1);
      const last = error ? failedMessage(model, "error", error) : { ...said(text), stopReason: "stop" as const };
      const thought = { type: "thinking_delta", contentIndex: 0, delta: "…", partial } as const;
      setTimeout(() => (isLast ? end(last) : events.push(thought)), minute * MINUTE);
    }
    return events;
  };
  const media = {
    baseUrl: "http://localhost",
    apiKey: "",
    sessionId: randomUUID(),
    dataDir,
    onImageProgress() {},
    ...context,
  };
  const content = await Promise.all(
    [1, 2, 3, 4, 5].map(async (shade) => {
      const background = { r: shade * 40, g: 0, b: 0 };
      const picture = sharp({ create: { width: 8, height: 8, channels: 3, background } });
      return { type: "image", data: (await picture.png().toBuffer()).toString("base64"), mimeType: "image/png" };
    }),
  );
  const system = { role: "system", content: "", toolsAdded: [{ name: "read" }], timestamp: 1 };
  const messages = [system, { role: "user", content, timestamp: 1 }];
  const send = withMediaLinks(provider, media, createAssistantMessageEventStream);
  const request = async (): Promise<AssistantMessage> => {
    let result: AssistantMessage | undefined;
    const stream = await send(asked, { messages } as unknown as TranscriptContext);
    void stream.result().then((message) => {
      result = message;
    });
    while (!result) {
      // Only the model takes its time. The pictures are really read.
      if (isAsked) await vi.advanceTimersByTimeAsync(MINUTE / 4);
      await setImmediate();
    }
    return result;
  };
  let result = await request();
  while (outage > 0 && result.errorMessage) result = await request();
  const [block] = result.content;
  return { looks, error: result.errorMessage, told: block?.type === "text" ? block.text : "" };
}

test("a model may think for long, but not be silent for three minutes, unless it is known to answer late", async () => {
  const thinker = await ask(({ pictures }) => ({ text: `saw ${pictures}`, minutes: [2, 4, 6, 8] }));
  expect(thinker.looks.map(({ pictures }) => pictures)).toEqual([4, 1, 1, 1, 1, 1]);
  expect(thinker.told.match(/saw 1/g)).toHaveLength(5);
  const silent = await ask(({ pictures }) => ({ text: "saw it", minutes: [pictures > 1 ? 0 : 4] }));
  expect([silent.looks.length, silent.error]).toEqual([2, expect.stringContaining("timed out")]);
  const late = await ask(() => ({ text: "saw it", minutes: [4] }), { answersLate: true });
  expect(late.told.match(/saw it/g)).toHaveLength(5);
});

test.each([
  [{ reasoning: true, maxTokens: 8000 }, undefined, 8000],
  [{ reasoning: true, thinkingLevelMap: { off: null } }, "minimal", 16_000],
  [{ reasoning: true, thinkingLevelMap: { off: null, minimal: null } }, "low", 16_000],
  [{ reasoning: false }, undefined, 16_000],
])(
  "a description gets room, and as few thoughts as the model can do with: %j",
  async (traits, reasoning, maxTokens) => {
    const { looks } = await ask(() => ({ text: "saw it" }), { asked: { ...model, ...traits } as Model<Api> });
    expect(looks[0]!.options).toMatchObject({ maxTokens });
    expect(looks[0]!.options.reasoning).toBe(reasoning);
  },
);

test("no picture is blamed for a service that is out of order for minutes", async () => {
  const { told } = await ask(() => ({ text: "saw it" }), { outage: 9 });
  expect(told.match(/saw it/g)).toHaveLength(5);
});

const refusal = (cause: string) => `400 ${JSON.stringify({ error: { message: "不行", refusal: { cause } } })}`;

test.each([
  ["413 too large", "left out"],
  ["Could not decode image", "left out"],
  [refusal("content"), "left out"],
  ["503 Service Unavailable", "tried alone"],
  [refusal("no-money"), "told at once"],
  ["401 expired", "told at once"],
])("what happens after the failure %s: the picture is %s", async (error, outcome) => {
  const { looks, told, error: reason } = await ask(() => ({ error }));
  const ways: Record<string, unknown[]> = {
    "left out": [6, 5, ""],
    "tried alone": [2, 0, error],
    "told at once": [1, 0, error],
  };
  expect([looks.length, told.match(/没有接受这张图片/g)?.length ?? 0, reason]).toEqual(ways[outcome]);
});
