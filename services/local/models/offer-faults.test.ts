import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { watchOffer } from "./model-offer.ts";

const provider = (...lines: string[]) => `{\n"providers": [{\n${lines.join("\n")}\n}]}`;
const KNOWN = ['"protocol": "openai",', '"base_url": "https://a.test/v1",'];

test.each([
  ["a comma too few", provider('"protocol": "openai"', '"models": ["m"]'), "第 3 行：这一行末尾少了逗号，或者少了 }"],
  [
    "a comma too few between two fields",
    provider('"protocol": "openai" "models": []'),
    "第 3 行：这一行中间少了逗号，或者少了 }",
  ],
  ["a comma too many", provider(...KNOWN, '"models": ["m"],'), "第 5 行：} 前面多了一个逗号"],
  ["Chinese signs", provider('"protocol"："openai"'), "第 3 行：： 是中文标点，请换成英文的"],
  ["a key without quotes", provider('"api_key": sk-secret'), "第 3 行：这里的文字要放在英文双引号里"],
  ["a comment", provider("// mine"), "第 3 行：这里不能写注释，请删掉"],
  ["half a file", '{"providers": [\n', "第 1 行：内容没有写完，可能少了 } 或 ]"],
  ["another spelling", provider('"baseUrl": ""'), "第 3 行：没有 baseUrl 这一项，应该是 base_url"],
  ["a slip", provider(...KNOWN, '"modles": ["m"]'), "第 5 行：没有 modles 这一项，应该是 models"],
  [
    "an unknown field",
    provider(...KNOWN, '"temperature": 1'),
    "第 5 行：没有 temperature 这一项，可以写的有 protocol、base_url、api_key、models",
  ],
  [
    "another protocol",
    provider('"protocol": "chat"'),
    '第 3 行：protocol 只能是 "openai"、"openai-responses"、"anthropic"',
  ],
  [
    "no models",
    provider(...KNOWN.slice(0, 1), KNOWN[1]!.slice(0, -1)),
    '第 2 行：缺少 models：列表，例如 ["模型名称"]',
  ],
  [
    "a whole address",
    provider('"protocol": "openai", "models": ["m"],', '"base_url": "https://a.test/v1/chat/completions"'),
    "第 4 行：base_url 末尾多了请求路径，只写到 /chat/completions、/responses 或 /messages 之前",
  ],
  [
    "a number in quotes",
    provider(...KNOWN, '"models": [{ "id": "m",', '"max_input_tokens": "200000" }]'),
    "第 6 行：max_input_tokens 要写数字，不加引号，例如 200000",
  ],
  ["a model twice", provider(...KNOWN, '"models": ["m", "m"]'), "第 5 行：模型 m 出现了两次，请删掉一个"],
])("%s is told with its line and what to write instead", (_fault, text, told) => {
  expect(offerOf(text)).toThrow(`models.json）：${told}`);
});

test("a bad key takes away only its own provider, and a blank behind a key is no fault", () => {
  const entry = (key: string) => ({ protocol: "openai", base_url: "https://a.test/v1", api_key: key, models: [key] });
  const offered = offerOf(JSON.stringify({ providers: [entry("你的密钥"), entry("sk-1 ")] }))().models;
  expect([...offered.values()].map(({ provider }) => provider)).toMatchObject([
    { apiKey: "", keyFault: "api_key 要写服务商给的密钥，里面没有中文和空格" },
    { apiKey: "sk-1" },
  ]);
});

test("the documents show entries that can be used, for models whose ways are known", () => {
  const root = join(import.meta.dirname, "../../..");
  const texts = ["README.md", "docs/models.md"].map((name) => readFileSync(join(root, name), "utf8"));
  const [first, all, described] = texts
    .flatMap((text) => [...text.matchAll(/```json\n(.*?)```/gs)])
    .map(([, text]) => [...offerOf(text!.replace("…", "1"))().models.values()]);
  expect(all).toHaveLength(11);
  for (const { catalog } of [...first!, ...all!]) {
    expect(catalog, catalog.id).toMatchObject({
      dialect: { api: expect.any(String) },
      max_input_tokens: expect.any(Number),
    });
  }
  const entered = { max_input_tokens: 65_536, reasoning_levels: ["off", "high"] };
  expect(described).toMatchObject([{ catalog: { ...entered, loads_slowly: true } }]);
});

function offerOf(text: string) {
  const folder = mkdtempSync(join(tmpdir(), "offer-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "models.json");
  writeFileSync(file, text);
  return watchOffer({ file, env: {}, builtIn: [] });
}
