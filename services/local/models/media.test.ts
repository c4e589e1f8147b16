import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { authorize, openService, registerPerson } from "../test-service.ts";
import type { ModelProtocol } from "./model-protocols.ts";
import { startModelServer } from "./model-server.ts";

const PICTURE = Buffer.from("a picture");
const sha256 = createHash("sha256").update(PICTURE).digest("hex");
const data = PICTURE.toString("base64");

/** How each protocol shows a picture behind a link, and one that the request brings itself. */
const FORMS: Record<ModelProtocol, { path: string; linked(url: string): object; own: object }> = {
  anthropic: {
    path: "/messages",
    linked: (url) => ({ type: "image", source: { type: "url", url } }),
    own: { type: "image", source: { type: "base64", media_type: "image/png", data } },
  },
  openai: {
    path: "/chat/completions",
    linked: (url) => ({ type: "image_url", image_url: { url } }),
    own: { type: "image_url", image_url: { url: `data:image/png;base64,${data}` } },
  },
  "openai-responses": {
    path: "/responses",
    linked: (image_url) => ({ type: "input_image", image_url }),
    own: { type: "input_image", image_url: `data:image/png;base64,${data}` },
  },
};

test.each(Object.keys(FORMS) as ModelProtocol[])("a provider gets pictures as bytes (%s)", async (protocol) => {
  const provider = await startModelServer([{ text: "seen" }]);
  const models = { providers: [{ protocol, base_url: `${provider.url}/v1`, models: ["m1"] }] };
  const service = await openService({ models });
  const [lin, wang] = [await registerPerson(service), await registerPerson(service, "wang")];
  const [own, other] = [await authorize(service, lin, "m1"), await authorize(service, wang, "m1")];
  const media = (method: string, path: string, body: string | Buffer<ArrayBuffer>, apiKey = own.apiKey) =>
    fetch(`${own.baseUrl}/media/${path}`, {
      method,
      headers: { authorization: `Bearer ${apiKey}`, "content-type": "image/png" },
      body,
    });
  const resolve = (apiKey?: string) => media("POST", "resolve", JSON.stringify({ sha256 }), apiKey);

  expect((await resolve()).status).toBe(404);
  expect((await media("PUT", `assets/${sha256}`, "another picture")).status).toBe(422);
  expect((await media("PUT", `assets/${sha256}?filename=a.png`, PICTURE)).status).toBe(200);
  expect((await resolve(other.apiKey)).status).toBe(404);
  expect((await resolve("vlm_wrong")).status).toBe(401);
  const { url } = (await (await resolve()).json()) as { url: string };

  const { path, linked, own: expected } = FORMS[protocol];
  const ask = (link: string, apiKey: string) => {
    const messages = [{ role: "user", content: [linked(link)] }];
    return service.call("POST", `/api/model-cloud/v1${path}`, { model: "m1", messages }, apiKey);
  };
  expect((await ask(url, own.apiKey)).status).toBe(200);
  expect(provider.requests[0]!.body.messages[0].content).toEqual([expected]);
  expect((await ask(url, other.apiKey)).status).toBe(400);
  // Clients repeat other types of errors.
  expect(await ask(`${url}0`, own.apiKey)).toMatchObject({
    status: 400,
    body: { error: { type: "invalid_request_error" } },
  });
  expect(provider.requests).toHaveLength(1);
  await provider.close();
});
