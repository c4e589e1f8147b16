// A provider that turns any sound into a prepared answer.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";

const KEY = "voice-key-1234";

export async function startVoiceProvider() {
  const heard: { wav: Buffer; model: unknown; language: unknown; hasLeft: boolean }[] = [];
  /** In their order. A number is a refusal with this status, and null never answers. */
  const texts: (string | number | null)[] = [];
  const server = createServer(async (request, response) => {
    const headers = { "content-type": request.headers["content-type"]! };
    const form = await new Response(new Uint8Array(await buffer(request)), { headers }).formData();
    const { authorization } = request.headers;
    if (request.url !== "/v1/audio/transcriptions" || authorization !== `Bearer ${KEY}`) {
      response.writeHead(401).end(JSON.stringify({ error: { message: `Incorrect key: ${authorization}` } }));
      return;
    }
    const wav = Buffer.from(await (form.get("file") as File).arrayBuffer());
    const call = { wav, model: form.get("model"), language: form.get("language"), hasLeft: false };
    heard.push(call);
    response.on("close", () => (call.hasLeft = !response.writableFinished));
    const text = texts.shift();
    if (typeof text === "number") response.writeHead(text).end();
    else if (text !== null) response.end(JSON.stringify({ text }));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    heard,
    texts,
    /** As "models.json" names it. */
    voice: { base_url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`, api_key: KEY, model: "ear-1" },
    [Symbol.dispose]() {
      server.close();
      server.closeAllConnections();
    },
  };
}
