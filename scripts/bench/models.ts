// What calling a model costs beside the model itself: registering it for a run, explaining a failure, and passing a streamed
// piece on.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getAdapter } from "../../packages/core/src/providers/registry.ts";
import { streamSSE } from "../../packages/core/src/providers/stream-reader.ts";
import { friendlyErrorMessage } from "../../packages/shared/src/utils/errors/friendly-error.ts";
import { mapSDKErrorToTypedError } from "../../packages/shared/src/utils/errors/typed-errors.ts";
import { buildModel } from "../../src/main/lib/adapters/models/pi-model-registry.ts";
import { loadAgentLoop } from "../../src/main/lib/agent-loop/agent-loop.ts";

const MODELS = 50;
const PIECES = 20_000;
/**
 * Repeated many times, each of these texts makes a careless regular expression search the rest of the line again and
 * again.
 */
const REPEATED_WORDS = ["api ", "invalid ", "unexpected token ", "thinking block "];

export default async function measure(): Promise<Record<string, string>> {
  classify(10_000);
  const [short, long] = [classify(400_000), classify(4_000_000)];
  return {
    "classify a line of 4 million characters": `${long.toFixed(1)} ms, ${(long / short).toFixed(1)} times a tenth of it`,
    "register a further model": `${(await register()).toFixed(2)} ms`,
    "from a streamed line to the caller's event": `${((await stream()) * 1000).toFixed(1)} µs`,
  };
}

/** Returns the median time of several rounds, in milliseconds for one text. */
function classify(length: number): number {
  const rounds = Array.from({ length: 5 }, () => {
    const begun = performance.now();
    for (const words of REPEATED_WORDS) {
      const text = words.repeat(length / words.length);
      mapSDKErrorToTypedError("unknown_error", friendlyErrorMessage(text), text);
    }
    return (performance.now() - begun) / REPEATED_WORDS.length;
  });
  return rounds.sort((one, other) => one - other)[2]!;
}

async function register(): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), "velmora-models-"));
  const loop = await loadAgentLoop(folder);
  const build = (sessionId: string) =>
    buildModel(loop, { sessionId, provider: "openai", model: "gpt-5.6", baseUrl: "https://a.test/v1", apiKey: "key" });
  await build("first");
  const begun = performance.now();
  for (let session = 0; session < MODELS; session++) await build(String(session));
  const each = (performance.now() - begun) / MODELS;
  await rm(folder, { recursive: true, force: true });
  return each;
}

/** Sends each piece separately, and the next one only after the previous one was reported. */
async function stream(): Promise<number> {
  const line = new TextEncoder().encode('data: {"choices":[{"delta":{"content":"a few words"}}]}\n');
  let sent = 0;
  let begun = 0;
  let total = 0;
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      if (sent++ === PIECES) return controller.close();
      begun = performance.now();
      controller.enqueue(line);
    },
  });
  await streamSSE({
    request: { url: "https://a.test", headers: {}, body: "{}" },
    adapter: getAdapter("openai"),
    fetchFn: async () => new Response(body),
    onEvent: ({ type }) => {
      if (type === "chunk") total += performance.now() - begun;
    },
  });
  return total / PIECES;
}
