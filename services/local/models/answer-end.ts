// Checks how a streamed answer in chat completions ends, while it is passed on. Some servers leave out why it has ended,
// and some have read only a part of the question.

export interface AnswerEnd {
  /** The size of the question as the server counts it, with what it had read before. 0 if it doesn't say. */
  readTokens: number;
}

/** On a line of its own, since a model may also write about it. */
const DONE = /^data:\s*\[DONE\]/m;
const SAYS_WHY = /"finish_reason"\s*:\s*"/;
const CALLS = /"tool_calls"\s*:\s*\[\s*\{/;

/**
 * Passes the answer on as it comes. `judge` returns an event that takes the place of a complete answer's end. Fails if
 * the answer has broken off.
 */
export async function* checkEnd(
  answer: AsyncIterable<Uint8Array>,
  judge: (end: AnswerEnd) => string | undefined,
): AsyncGenerator<Uint8Array> {
  let rest: Uint8Array = Buffer.alloc(0);
  const seen = { why: false, calls: false, error: false, done: false };
  let readTokens = 0;
  for await (const chunk of answer) {
    const known = Buffer.concat([rest, chunk]);
    const end = known.lastIndexOf("\n") + 1;
    rest = known.subarray(end);
    const lines = known.subarray(0, end);
    // One letter for each byte, so that places are the same in both.
    const text = lines.toString("latin1");
    seen.why ||= SAYS_WHY.test(text);
    seen.calls ||= CALLS.test(text);
    seen.error ||= /^data:\s*\{\s*"error"/m.test(text);
    readTokens = tokensIn(text) || readTokens;
    const done = seen.done ? -1 : text.search(DONE);
    if (done < 0) {
      if (end > 0) yield lines;
      continue;
    }
    seen.done = true;
    if (done > 0) yield lines.subarray(0, done);
    const instead = seen.error ? undefined : judge({ readTokens });
    if (instead) return yield Buffer.from(instead);
    if (!seen.why && !seen.error) yield Buffer.from(endEvent(seen.calls ? "tool_calls" : "stop"));
    yield lines.subarray(done);
  }
  if (rest.length > 0) yield rest;
  const isWhole =
    seen.done ||
    seen.why ||
    seen.error ||
    /\[DONE\]|"finish_reason"\s*:\s*"|"error"/.test(Buffer.from(rest).toString());
  if (!isWhole) throw new Error("The answer has broken off");
}

function tokensIn(text: string): number {
  const number = (name: string) => Number(new RegExp(`"${name}"\\s*:\\s*(\\d+)`).exec(text)?.[1] ?? 0);
  // Mostly the cached tokens are included. If they aren't, they must count as well.
  return number("prompt_tokens") && number("prompt_tokens") + number("cached_tokens");
}

const endEvent = (finish_reason: string) =>
  `data: ${JSON.stringify({ object: "chat.completion.chunk", choices: [{ index: 0, delta: {}, finish_reason }] })}\n\n`;
