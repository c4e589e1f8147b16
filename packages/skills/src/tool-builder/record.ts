// The record of a custom HTTP tool, checked so far that a chat can use it.
import type { ChatToolMeta } from "@velmora/shared/types/chat.ts";
import * as z from "zod/mini";
import { Problem } from "../shared/commands.ts";

/** A built-in tool answers to these, and a custom one of the same id would never run. */
const TAKEN_IDS = ["web_search", "web-search", "suggest_agent_mode", "agent-mode-recommend"];

const words = z.string("应为文字").check(z.minLength(1, "不能为空"));
const named = (pattern: RegExp, rule: string) => z.string("应为文字").check(z.regex(pattern, rule));

const toolRecord = z.strictObject({
  id: named(/^[a-z][\w-]{0,63}$/i, "以字母开头，只含字母、数字、_ 和 -，最多 64 个字符"),
  name: words,
  description: words,
  params: z.array(
    z.strictObject({
      name: named(/^\w+$/, "只含字母、数字和 _"),
      type: z.enum(["string", "number", "boolean"], "应为 string、number 或 boolean"),
      description: words,
      required: z.boolean("应为 true 或 false"),
      enum: z.optional(z.array(words, "应为文字的数组")),
    }),
    "应为数组，没有参数时写 []",
  ),
  icon: z.optional(words),
  systemPromptAppend: z.optional(words),
  httpConfig: z.strictObject({
    urlTemplate: named(
      /^https?:\/\/[^/?#{}\s]+([/?]\S*)?$/i,
      "以 http:// 或 https:// 开头，不含空格，主机名里不能有参数",
    ),
    method: z.enum(["GET", "POST"], "应为 GET 或 POST"),
    headers: z.optional(z.record(z.string(), words)),
    bodyTemplate: z.optional(words),
    resultPath: z.optional(words),
  }),
});

export function readTool(text: string): ChatToolMeta {
  let given: unknown;
  try {
    given = JSON.parse(text);
  } catch {
    // The parser's message would quote the text, keys and all.
    throw new Problem('工具定义不是有效的 JSON。文字里的英文双引号要写成 \\"。');
  }
  const result = toolRecord.safeParse(given);
  const faults = result.success ? findFaults(result.data) : result.error.issues.map(describeIssue);
  if (!result.success || faults.length > 0) throw new Problem(`${faults.join("；")}。什么都没有改动。`);
  return { ...result.data, category: "custom", executorType: "http" };
}

function describeIssue(issue: z.core.$ZodIssue): string {
  const place = issue.path.join(".") || "工具定义";
  if (issue.code === "unrecognized_keys") return `${place}：不认识 ${issue.keys.join("、")}`;
  return `${place}：${issue.message.startsWith("Invalid") ? "应为一个对象" : issue.message}`;
}

function findFaults({ id, params, httpConfig }: z.output<typeof toolRecord>): string[] {
  const { urlTemplate, method, headers = {}, bodyTemplate = "" } = httpConfig;
  const names = params.map(({ name }) => name);
  const used = [...`${urlTemplate} ${bodyTemplate}`.matchAll(/\{\{([^{}]*)\}\}/g)].map(([, name = ""]) => name);
  return [
    TAKEN_IDS.includes(id) && `id ${id} 属于内置工具，换一个`,
    new Set(names).size < names.length && "参数重名",
    method === "GET" && bodyTemplate && "只有 POST 才发送 bodyTemplate",
    Object.values(headers).some((value) => value.includes("{{")) && "headers 里的 {{…}} 不会被替换",
    ...used.map((name) => !names.includes(name) && `{{${name}}} 不是 params 里的参数`),
    ...names.map((name) => !used.includes(name) && `参数 ${name} 没有用在 urlTemplate 或 bodyTemplate 里`),
  ].filter((fault): fault is string => Boolean(fault));
}
