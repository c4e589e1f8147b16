import { expect, onTestFinished, test } from "vitest";
import { authorize, openService, registerPerson } from "../test-service.ts";
import { askModel, question } from "./test-model-client.ts";
import { OWN_SERVERS, type OwnServerKind, startOwnServer } from "./test-own-servers.ts";

const ID = "qwen3:8b";

async function openWith(kind: OwnServerKind, options: { path?: string; isSilent?: boolean } = {}) {
  const server = await startOwnServer(kind, { window: 65_536, answer: () => ({ text: "Hello" }), ...options });
  onTestFinished(server.close);
  const models = [ID, { id: "named", max_input_tokens: 50_000 }, "gpt-oss:120b-cloud"];
  const far = { protocol: "openai", base_url: "https://models.example/v1", models: ["far"] };
  const providers = [{ protocol: "openai", base_url: server.baseUrl, models }, far];
  const service = await openService({ models: { providers } });
  const person = await registerPerson(service);
  return {
    server,
    service,
    async ask(model = ID) {
      const { apiKey } = await authorize(service, person, model);
      const target = { protocol: "openai", baseUrl: `${service.origin}/api/model-cloud/v1`, apiKey, model } as const;
      expect(await askModel(target, question("hi"))).toMatchObject({ content: [{ text: "Hello" }] });
    },
    async lengths(): Promise<number[]> {
      const { body } = await service.call("GET", "/api/model-cloud/models", undefined, person.access_token);
      return body.models.map((model: { max_input_tokens: number }) => model.max_input_tokens);
    },
  };
}

test.each(OWN_SERVERS)("%s tells how much its model reads, also behind a path, and that is kept", async (kind) => {
  const { server, service, ask, lengths } = await openWith(kind, { path: "/models" });
  const others = [50_000, 128_000, 128_000];
  expect(await lengths()).toEqual([32_768, ...others]);
  await ask("named");
  await ask();
  await expect.poll(lengths).toEqual([65_536, ...others]);
  await service.restart();
  expect(await lengths()).toEqual([65_536, ...others]);
  // The program can't work with less, and says so.
  server.setWindow(8192);
  await ask();
  await expect.poll(lengths).toEqual([32_768, ...others]);
});

test("a server that never says it delays no answer", async () => {
  const { ask, lengths } = await openWith("ollama", { isSilent: true });
  const start = Date.now();
  for (let time = 0; time < 3; time++) await ask();
  expect(Date.now() - start).toBeLessThan(2500);
  expect(await lengths()).toContain(32_768);
});

test("a server that doesn't know how much it reads isn't asked after each answer", async () => {
  const { ask, server } = await openWith("ollama");
  server.setWindow(Number.NaN);
  await ask();
  await expect.poll(() => server.asked).toHaveLength(4);
  await ask();
  await ask("named");
  expect(server.asked).toHaveLength(4);
});
