// Explains the mistakes in "models.json", and what to write instead. Values are never repeated, since one of them may
// be a key.
import type * as z from "zod";

type Issue = z.core.$ZodRawIssue & { schema?: { def?: { shape?: object } } };

/** For fields that need more explanation than their type. */
export const EXAMPLES = {
  base_url: '完整的地址，例如 "https://api.deepseek.com"',
  search_url: '完整的地址，例如 "http://127.0.0.1:8080"',
  api_key: "服务商给的密钥，里面没有中文和空格",
  models: '列表，例如 ["模型名称"]',
  providers: "列表，每个服务商一对 { }",
  input_modalities: '列表，例如 ["text", "image"]',
  reasoning_levels: '列表，例如 ["off", "low", "high"]',
  price_cny: '每百万 token 的价格，例如 { "input": "4", "output": "16" }',
  credit_cny: '金额，例如 "100"',
} as const;
const KINDS: Record<string, string> = {
  number: "数字，不加引号，例如 200000",
  int: "大于 0 的整数，不加引号，例如 200000",
  boolean: "true 或 false，不加引号",
  string: "文字，放在英文双引号里",
  object: "一对 { } 里的内容",
};

/** Returns a sentence for each error of the schema. */
export function sayFault(issue: Issue): string {
  const name = String(issue.path?.findLast((part) => typeof part === "string") ?? "内容");
  if (issue.code === "unrecognized_keys")
    return sayUnknown(issue.keys[0]!, Object.keys(issue.schema?.def?.shape ?? {}));
  if (issue.code === "invalid_value")
    return `${name} 只能是 ${issue.values.map((value) => `"${String(value)}"`).join("、")}`;
  const kind = issue.code === "invalid_type" ? issue.expected : issue.code === "too_small" ? issue.origin : "string";
  const advice = (EXAMPLES as Record<string, string>)[name] ?? KINDS[kind] ?? KINDS.string;
  return issue.code === "invalid_type" && issue.input === undefined
    ? `缺少 ${name}：${advice}`
    : `${name} 要写${advice}`;
}

function sayUnknown(name: string, known: readonly string[]): string {
  const plain = (text: string) => text.toLowerCase().replaceAll(/[^a-z]/g, "");
  const meant =
    known.find((candidate) => plain(candidate) === plain(name)) ?? known.find((candidate) => isTypo(name, candidate));
  return meant ? `没有 ${name} 这一项，应该是 ${meant}` : `没有 ${name} 这一项，可以写的有 ${known.join("、")}`;
}

/** Whether a name has the same letters except for one or two, such as "modles" and "models". */
function isTypo(written: string, meant: string): boolean {
  const sorted = (text: string) => [...text].sort().join("");
  return sorted(written) === sorted(meant);
}
