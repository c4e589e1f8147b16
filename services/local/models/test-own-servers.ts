// Ollama, LM Studio, llama.cpp's server and vLLM, as far as they differ: how each tells how much its model reads, and what it does
// with a question that is longer.
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { estimateTokens } from "@velmora/shared/utils/estimate-tokens.ts";
import { sendJson } from "../http.ts";
import type { ModelStep } from "./model-protocols.ts";
import { sendStep } from "./model-server.ts";

// biome-ignore lint/suspicious/noExplicitAny: a body in chat completions
type Body = Record<string, any>;

interface OwnServerOptions {
  /** How many tokens the model reads. */
  window: number;
  /** Before the server's own paths, as behind a proxy. */
  path?: string;
  /** Never answers how much it reads. */
  isSilent?: boolean;
  /** What the model answers to what is left of the question. */
  answer(body: Body): ModelStep;
}

interface Kind {
  /** Where it tells its window, once the model is loaded. */
  place: string;
  tell(model: string, window: number): object;
  /** What it says to all other paths. */
  elsewhere: [status: number, said: unknown];
  /** Shortens the question, or refuses it. */
  overflow(response: ServerResponse, body: Body, tokens: number, window: number): Body | undefined;
}

/** No server counts as the program does. */
const sizeOf = ({ messages, tools }: Body) => Math.ceil(estimateTokens(JSON.stringify([messages, tools])) * 1.15);

const refuse = (response: ServerResponse, message: string, names: object) =>
  void sendJson(response, 400, { error: { message, ...names } });

const KINDS = {
  ollama: {
    place: "/api/ps",
    tell: (model, window) => ({ models: [{ name: model, model, size: 1, context_length: window }] }),
    elsewhere: [404, "404 page not found"],
    // It drops whole messages, but neither the instructions nor the last one, of which it then reads the end.
    overflow(_response, { messages, ...body }, _tokens, window) {
      const [instructions, ...others] = messages;
      const shortened = () => ({ ...body, messages: [instructions, ...others] });
      while (others.length > 1 && sizeOf(shortened()) > window) others.shift();
      if (sizeOf(shortened()) > window) others[0] = { ...others[0], content: String(others[0].content).slice(-100) };
      return shortened();
    },
  },
  "lm-studio": {
    place: "/api/v0/models",
    tell: (id, window) => ({
      data: [
        { id: "another", state: "not-loaded", max_context_length: 8192 },
        { id, state: "loaded", max_context_length: 131_072, loaded_context_length: window },
      ],
    }),
    elsewhere: [200, { error: "Unexpected endpoint or method. (GET /api/ps)" }],
    overflow(response, _body, tokens, window) {
      const message = `Trying to keep the first ${tokens} tokens when context the overflows. However, the model is loaded with context length of only ${window} tokens, which is not enough. Try to load the model with a larger context length, or provide a shorter input`;
      response.writeHead(200, { "content-type": "text/event-stream" }).write("event: error\n");
      setTimeout(() => response.end(`data: ${JSON.stringify({ error: { message } })}\n\n`), 20);
      return undefined;
    },
  },
  "llama.cpp": {
    place: "/props",
    tell: (_model, window) => ({ default_generation_settings: { n_ctx: window }, total_slots: 1 }),
    elsewhere: [404, { error: { code: 404, message: "File Not Found", type: "not_found_error" } }],
    overflow: (response, _body, tokens, window) =>
      refuse(
        response,
        `request (${tokens} tokens) exceeds the available context size (${window} tokens), try increasing it`,
        { code: 400, type: "exceed_context_size_error", n_prompt_tokens: tokens, n_ctx: window },
      ),
  },
  vllm: {
    place: "/v1/models",
    tell: (id, window) => ({ object: "list", data: [{ id, object: "model", max_model_len: window }] }),
    elsewhere: [404, { detail: "Not Found" }],
    overflow: (response, { max_tokens }, tokens, window) =>
      refuse(
        response,
        `This model's maximum context length is ${window} tokens. However, you requested ${max_tokens} output tokens and your prompt contains at least ${tokens} input tokens. Please reduce the length of the input prompt or the number of requested output tokens.`,
        { type: "BadRequestError", param: "input_tokens", code: 400 },
      ),
  },
} satisfies Record<string, Kind>;

export type OwnServerKind = keyof typeof KINDS;
export const OWN_SERVERS = Object.keys(KINDS) as OwnServerKind[];

export async function startOwnServer(name: OwnServerKind, options: OwnServerOptions) {
  const { place, tell, elsewhere, overflow }: Kind = KINDS[name];
  const { path = "", answer } = options;
  const sizes: number[] = [];
  const asked: string[] = [];
  let loaded: string | undefined;
  const handle = async (incoming: IncomingMessage, response: ServerResponse) => {
    if (incoming.method === "GET") {
      asked.push(incoming.url!);
      if (options.isSilent) return;
      const isPlace = incoming.url!.replace(/\?.*/, "") === path + place;
      const [status, said] = isPlace && loaded ? [200, tell(loaded, options.window)] : elsewhere;
      return sendJson(response, status, said);
    }
    const body = (await json(incoming)) as Body;
    loaded = body.model as string;
    const input = sizeOf(body);
    // Only vLLM keeps room for the longest answer.
    const isLonger = input + (name === "vllm" ? (body.max_tokens ?? 0) : 0) > options.window;
    const read = isLonger ? overflow(response, body, input, options.window) : body;
    if (!read) return;
    sizes.push(Math.min(sizeOf(read), options.window));
    const usage = { input: sizes.at(-1)!, output: 50 };
    await sendStep(response, "openai", { usage, ...answer(read) }, read);
  };
  const server = createServer((incoming, response) => void handle(incoming, response));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}/v1`,
    /** How much of each question was read. */
    sizes,
    /** The paths at which somebody wanted to know how much it reads. */
    asked,
    /** Loads the model anew. */
    setWindow(window: number) {
      options.window = window;
    },
    close: () => void server.close().closeAllConnections(),
  };
}
