// Tests that an agent can compare more pages than the model's context window holds. The model knows only what its request
// says: its summary holds the prices that it finds there, and it reads each page whose price it doesn't know.
import { writeFileSync } from "node:fs";
import { expect, onTestFinished, test } from "vitest";
import { startOwnServer } from "../../services/local/models/test-own-servers.ts";
import { WORKSPACE } from "../../src/main/lib/orchestrator/test-agent-services.ts";
import { openWorldOfOwnModels } from "./own-models.ts";

const WINDOW = 32_768;
const PAGES = Array.from({ length: 16 }, (_, index) => `商品${index + 10}`);
/** Every fourth page is so long that it must be read on in a file. */
const LINES = [250, 300, 200, 600];

test("an agent compares more pages than its window holds, and reads none twice", async () => {
  await using program = await openWorldOfOwnModels([
    { family: "local", protocol: "openai", model: "mistral-small:24b" },
  ]);
  const { world, choose } = program;
  const read: string[] = [];
  program.offer({
    name: "mcp__shop__page",
    label: "page",
    description: "Reads the page of a product.",
    parameters: { type: "object", properties: { name: { type: "string" } } },
    async execute(_id, { name }) {
      const index = PAGES.indexOf(String(name));
      read.push(String(name));
      const text = `${name}的内胆是不锈钢，保温十二小时，杯盖可以拆下来洗。\n`.repeat(LINES[index % LINES.length]!);
      return { content: [{ type: "text", text: `# ${name}\n${text}${name}现价 ¥${index * 7}.50\n` }] };
    },
  });
  const server = await startOwnServer("vllm", {
    window: WINDOW,
    answer({ messages, tools }) {
      const text = messages.map(({ content }: { content: unknown }) => JSON.stringify(content)).join("\n");
      const prices = new Set<string>(text.match(/商品\d+现价 ¥\d+\.50/g));
      /** Where long pages go on, by their names. */
      const rests = new Map(
        [...text.matchAll(/(商品\d+)的(?:(?!商品).)*?path=([^、]+)、offset=(\d+)/g)].map(([rest, name]) => [
          name!,
          rest,
        ]),
      );
      const open = PAGES.filter((name) => ![...prices].some((price) => price.startsWith(name)));
      const notes = [...prices, ...open.flatMap((name) => rests.get(name) ?? [])].join("\n");
      if (!tools || open.length === 0) return { text: notes };
      const [, path, offset] = /path=([^、]+)、offset=(\d+)/.exec(rests.get(open[0]!) ?? "") ?? [];
      const next = path ? { name: "read", args: { path, offset: Number(offset) } } : undefined;
      return { tools: [next ?? { name: "mcp__shop__page", args: { name: open[0] } }] };
    },
  });
  onTestFinished(server.close);
  const providers = [{ protocol: "openai", base_url: server.baseUrl, models: ["mistral-small:24b"] }];
  writeFileSync(program.modelsFile, JSON.stringify({ providers }));

  const id = world.newSession({ workspaceId: WORKSPACE.id });
  await world.send(id, "比较这些商品的价格", choose("mistral-small:24b"));
  const answer = world.transcript(id).findLast((line) => !/^(result|system)/.test(line))!;
  expect(
    answer
      .match(/(?<=¥)\d+/g)
      ?.map(Number)
      .sort((a, b) => a - b),
  ).toEqual(PAGES.map((_, index) => index * 7));
  expect(read).toEqual(PAGES);
});
