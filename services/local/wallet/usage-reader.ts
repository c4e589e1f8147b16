// Reads the used tokens from a model's answer while it is passed on, streamed or as a whole. The protocols count cached
// tokens differently: in Anthropic's the input doesn't include them, in the two of OpenAI it does.
import type { ModelProtocol } from "../models/model-protocols.ts";
import type { TokenCount } from "./money.ts";

export interface UsageReader {
  read(chunk: Uint8Array): void;
  /** The result so far. Null if the answer contained no usage. */
  result(): TokenCount | null;
}

type Counts = Record<string, unknown>;

/** `onRecord` also gets each JSON record of the answer. */
export function createUsageReader(
  protocol: ModelProtocol,
  streamed: boolean,
  onRecord?: (json: string) => void,
): UsageReader {
  const decoder = new TextDecoder();
  let rest = "";
  // Later events of a stream add to earlier values or replace them.
  let counts: Counts = {};

  const take = (json: string) => {
    onRecord?.(json);
    if (!json.includes('"usage"')) return;
    try {
      const found = findUsage(JSON.parse(json));
      for (const [name, value] of Object.entries(found ?? {})) if (value != null) counts = { ...counts, [name]: value };
    } catch {
      // Ignored here: the client gets the same bytes, and can judge them.
    }
  };

  return {
    read(chunk) {
      rest += decoder.decode(chunk, { stream: true });
      if (!streamed) return;
      const lines = rest.split("\n");
      rest = lines.pop()!;
      for (const line of lines) if (line.startsWith("data:")) take(line.slice("data:".length));
    },
    result() {
      take(streamed ? rest.replace(/^data:/, "") : rest);
      rest = "";
      return READERS[protocol](counts);
    },
  };
}

/** The usage is at the top level, in "message" or "response", or with some providers in the first choice. */
function findUsage(answer: { [name: string]: unknown }): Counts | undefined {
  const { message, response, choices } = answer as Record<string, { usage?: Counts } | undefined> & {
    choices?: { usage?: Counts }[];
  };
  return (answer.usage ?? message?.usage ?? response?.usage ?? choices?.[0]?.usage) as Counts | undefined;
}

const READERS: Record<ModelProtocol, (counts: Counts) => TokenCount | null> = {
  anthropic: (counts) => {
    const { input_tokens: fresh, output_tokens: output } = counts;
    if (typeof fresh !== "number" && typeof output !== "number") return null;
    const cached = whole(counts.cache_read_input_tokens);
    return { input: whole(fresh) + cached + whole(counts.cache_creation_input_tokens), cached, output: whole(output) };
  },
  openai: (counts) =>
    including(
      counts.prompt_tokens,
      // The last two are names that other providers use.
      details(counts.prompt_tokens_details) ?? counts.cached_tokens ?? counts.prompt_cache_hit_tokens,
      counts.completion_tokens,
    ),
  "openai-responses": (counts) =>
    including(counts.input_tokens, details(counts.input_tokens_details), counts.output_tokens),
};

function including(input: unknown, cached: unknown, output: unknown): TokenCount | null {
  if (typeof input !== "number" && typeof output !== "number") return null;
  return { input: whole(input), cached: Math.min(whole(cached), whole(input)), output: whole(output) };
}

function details(value: unknown): unknown {
  return (value as { cached_tokens?: unknown } | undefined)?.cached_tokens;
}

function whole(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? Math.round(value) : 0;
}
