import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openService, registerPerson } from "../test-service.ts";
import { startVoiceProvider } from "./test-voice-provider.ts";

test("speech goes to the named provider, whose refusal is never an ended login and never shows the key", async () => {
  using provider = await startVoiceProvider();
  const service = await openService();
  const { access_token } = await registerPerson(service);
  const name = (voice: object) => writeFileSync(join(service.folder, "models.json"), JSON.stringify({ voice }));
  async function transcribe({ size = 4, token = access_token, signal = undefined as AbortSignal | undefined } = {}) {
    const body = new FormData();
    body.set("file", new Blob([new Uint8Array(size)]), "recording.wav");
    body.set("language", "zh");
    body.set("model", "another");
    const headers = { authorization: `Bearer ${token}` };
    const reply = await fetch(`${service.origin}/api/chat/voice/transcribe`, { method: "POST", body, headers, signal });
    return `${reply.status} ${Object.values((await reply.json()) as object)}`;
  }

  expect(await transcribe()).toMatch(/^503 .*models\.json.*"voice"/);
  name({ ...provider.voice, api_key: "wrong-secret" });
  expect(await transcribe()).toMatch(/^502 .*api_key：Incorrect key: Bearer \[REDACTED\]$/);
  name(provider.voice);
  expect(await transcribe({ token: "nobody" })).toMatch(/^401/);
  expect(await transcribe({ size: 8 * 1024 * 1024 })).toMatch(/^413/);
  provider.texts.push(400, 503, "再来");
  expect(await transcribe()).toMatch(/^502 .*（400）/);
  expect(await transcribe()).toBe("200 再来");
  expect(provider.heard.splice(0)).toHaveLength(3);
  provider.texts.push("你好", null);
  expect(await transcribe({ size: 7_680_044 })).toBe("200 你好");
  expect(provider.heard.map(({ wav, model, language }) => [wav.length, model, language])).toEqual([
    [7_680_044, "ear-1", "zh"],
  ]);

  const leaving = new AbortController();
  const hanging = transcribe({ signal: leaving.signal }).catch(() => "left");
  await vi.waitFor(() => expect(provider.heard).toHaveLength(2), 20_000);
  leaving.abort();
  await hanging;
  await vi.waitFor(() => expect(provider.heard[1]!.hasLeft).toBe(true), 20_000);
  expect(await transcribe()).toMatch(/^502 .*没有文字/);
  expect(readFileSync(join(service.folder, "service.log"), "utf8")).not.toMatch(/你好|wrong-secret|voice-key/);
});
