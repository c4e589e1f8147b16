// Converts speech to text with the provider that the person has entered. This is free, and no sound is stored.
import { setTimeout as pause } from "node:timers/promises";
import { askAgain } from "@velmora/shared/utils/ask-again.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import * as z from "zod";
import { fetchFromProvider } from "../../../src/main/lib/models/network.ts";
import { sayWhatBlocks } from "../../../src/main/lib/models/network-failure.ts";
import { type Call, type Routes, readBytes, ServiceError } from "../http.ts";
import { explainMissing } from "../models/missing-abilities.ts";
import type { ModelOffer, VoiceProvider } from "../models/model-offer.ts";
import { sentenceIn } from "../models/provider-refusals.ts";
import { causeOfFailure, hostOf, withoutKey } from "../models/provider-words.ts";

const MAX_BODY_BYTES = 8 * 1024 * 1024;
const MAX_REFUSAL_LENGTH = 500;

const answerSchema = z.object({ text: z.string() });

export interface VoiceOptions {
  signedIn(call: Call): unknown;
  offer(): ModelOffer;
  /** The file in which people can enter a provider. */
  modelsFile: string;
}

export function createVoiceRoutes({ signedIn, offer, modelsFile }: VoiceOptions): Routes {
  return {
    "POST /api/chat/voice/transcribe": async (call) => {
      signedIn(call);
      const left = new AbortController();
      call.response.once("close", () => left.abort());
      const form = await readForm(call);
      const { voice } = offer();
      if (!voice) throw new ServiceError(503, explainMissing("voice", modelsFile));
      form.set("model", voice.model);
      call.notes.model = voice.model;
      const ask = () => transcribe(voice, form, left.signal);
      return askAgain(ask, (error) => error instanceof PassingError && !left.signal.aborted, pause);
    },
  };
}

/** A broken connection, or a provider that is busy or out of order. */
class PassingError extends ServiceError {}

/** Only the sound and its language are sent to the provider. */
async function readForm(call: Call): Promise<FormData> {
  const body = new Uint8Array(await readBytes(call, MAX_BODY_BYTES));
  const headers = { "content-type": call.request.headers["content-type"] ?? "" };
  const given = await new Response(body, { headers }).formData().catch(() => null);
  const [file, language] = [given?.get("file"), given?.get("language")];
  if (!(file instanceof File)) throw new ServiceError(422, "请求中没有录音文件");
  const form = new FormData();
  form.set("file", file);
  if (typeof language === "string" && language) form.set("language", language);
  return form;
}

async function transcribe(provider: VoiceProvider, body: FormData, signal: AbortSignal): Promise<{ text: string }> {
  if (provider.keyFault) throw new ServiceError(503, `models.json 里 "voice" 的 ${provider.keyFault}`);
  const host = hostOf(provider);
  const headers = provider.apiKey ? { authorization: `Bearer ${provider.apiKey}` } : undefined;
  let answer: Response;
  let said: string;
  try {
    // Redirects aren't followed, since the key could be sent to another host.
    answer = await fetchFromProvider(`${provider.baseUrl}/audio/transcriptions`, {
      method: "POST",
      headers,
      body,
      signal,
      redirect: "error",
    });
    said = await answer.text();
  } catch (error) {
    const blocked = sayWhatBlocks(error, host);
    if (blocked) throw new ServiceError(502, blocked);
    throw new PassingError(502, `无法连接语音服务 ${host}（${withoutKey(provider, causeOfFailure(error))}）`);
  }
  if (answer.ok) {
    const result = answerSchema.safeParse(parseJson(said));
    if (!result.success) throw new ServiceError(502, `语音服务 ${host} 的回答中没有文字`);
    return result.data;
  }
  const words = withoutKey(provider, sentenceIn(said) ?? said);
  const hint = answer.status === 401 || answer.status === 403 ? '，请检查 models.json 中 "voice" 的 api_key' : "";
  const Failure = answer.status === 429 || answer.status >= 500 ? PassingError : ServiceError;
  // Not the provider's own status, since a 401 would mean that the person's login has ended.
  throw new Failure(
    502,
    `语音服务 ${host} 拒绝了请求（${answer.status}）${hint}：${words.slice(0, MAX_REFUSAL_LENGTH)}`,
  );
}
