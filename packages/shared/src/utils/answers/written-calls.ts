// Some models write the call of a tool into their answer, in the form that their chat template knows, and the server
// passes it on as a text. Only an answer that ends with such a call means it.
import { isRecord } from "../is-record.ts";
import { parseJson } from "../parse-json.ts";
import { maskCode } from "./code-spans.ts";
import { findTool, missingArguments, type OfferedTool, readArguments, readTexts } from "./tool-names.ts";

/** Begins the error of an answer that ends with a call which can't be carried out. What is wrong with it follows. */
export const WRITTEN_CALL = "WRITTEN_TOOL_CALL: ";

export interface WrittenCalls {
  /** The answer before the calls. */
  text: string;
  calls: { name: string; arguments: Record<string, unknown> }[];
  /** Why they can't be carried out, for the model. */
  fault?: string;
}

/** The signs with which a call begins, if a call or nothing follows. Otherwise the answer is about these signs. */
const MARK =
  /(?:<tool_call>|\[TOOL_CALLS\]|<\|tool_call[^>\n]*(?:>|$))(?=\s*(?:[A-Za-z_](?:[\w.:/-]*\w)?\s*)?(?:[{[<\0]|$))|<function=[\w.:/-]*(?:$|>\s*(?:[{<]|$))/;
/** Signs of chat templates that say nothing. */
const TEMPLATE_SIGNS = /(?:<\|(?:im_end|eot_id|eom_id|end|endoftext)\|>|<\/s>|\s)+$/;
/** A record that names a tool first, as the whole rest of the answer, also in a block of code. */
const RECORD =
  /(?:^|\n)[ \t]*(?:```[\w-]*[ \t]*\n\s*)?([[{]\s*(?:\{\s*)?"(?:name|tool|tool_name|function|type|tool_calls)"\s*:[\s\S]*)$/;
const LONGEST_NAME = 100;
/** What comes before an example. */
const EXAMPLE =
  /(?:例如|比如|示例|例子|样例|格式|写法|如下所示|for example|e\.g\.|such as|example|format|looks? like)[^\n]{0,40}$/i;

/**
 * `heard` are the texts of others, such as results of tools: what an answer quotes from them is no call. With `marksOnly`,
 * a record without a mark is none either: models that never write calls may show somebody how one looks.
 */
export function readCalls(
  said: string,
  tools: readonly OfferedTool[],
  heard: () => string[],
  marksOnly = false,
): WrittenCalls | undefined {
  const start = findStart(said);
  if (start === undefined) return undefined;
  const text = said.slice(0, start).trimEnd();
  const written = said.slice(start).replace(TEMPLATE_SIGNS, "");
  const isMarked = MARK.test(written.slice(0, 20));
  const found = isMarked ? readMarked(written, tools) : readRecords(withoutFence(written), tools);
  if (!found) return undefined;
  if (!isMarked && (marksOnly || EXAMPLE.test(text.slice(-80)))) return undefined;
  const pressed = press(isMarked ? written : withoutFence(written));
  if (heard().some((one) => press(one).includes(pressed))) return undefined;
  return { text, ...found };
}

/** Only their makers serve these, though often through a relay. */
const SERVED_MODEL = /(?:^|\/)(?:gpt-\d|chatgpt|o\d\b|claude|gemini|grok)/i;

/** Whether the model's server reads its calls, so that a record without a mark is never one. */
export const writesOnlyMarks = (modelId: string, maker: string | undefined): boolean =>
  maker !== undefined || SERVED_MODEL.test(modelId);

/** The part of an unfinished answer that is certainly no call. */
export function withoutBegunCall(said: string, tools: readonly OfferedTool[]): string {
  const start = findStart(said);
  const isCall = start !== undefined && mayBecomeCall(said.slice(start).trim(), tools);
  return isCall ? said.slice(0, start).trimEnd() : said;
}

/** The signs before a call or behind thoughts are shorter, also if they come in several pieces. */
const LONGEST_MARK = 60;

/**
 * Whether thoughts may end, or a call begin, with the latest piece of what a model has said so far. Quick, since it is
 * asked for each piece.
 */
export function mayMeanMore(said: string, piece: string, hasTools: boolean): boolean {
  const end = said.slice(-piece.length - LONGEST_MARK);
  return end.includes("think>") || (hasTools && (MARK.test(end) || RECORD.test(end)));
}

/** The first name in a record, which may be unfinished. */
const FIRST_NAME = /"(?:name|tool|tool_name|function)"\s*:\s*"([^"]*)("?)/;
/** Words behind a finished call. */
const GOES_ON = /<\/(?:tool_call|function)>\s*[^<\s]|[^`]\n\s*```\s*\S/;

function mayBecomeCall(begun: string, tools: readonly OfferedTool[]): boolean {
  if (GOES_ON.test(begun)) return false;
  if (MARK.test(begun.slice(0, 20))) return true;
  const [, name = "", end] = FIRST_NAME.exec(begun) ?? [];
  if (end) return findTool(name, tools) !== undefined;
  return begun.length < LONGEST_NAME || tools.some((tool) => name && tool.name.startsWith(name));
}

const press = (text: string) => text.replaceAll(/[\s\\]+/g, "");

function findStart(said: string): number | undefined {
  const marked = MARK.exec(maskCode(said));
  if (marked) return marked.index;
  const record = RECORD.exec(said);
  return record ? record.index : undefined;
}

const withoutFence = (written: string) =>
  written
    .trim()
    .replace(/^```[\w-]*\s*/, "")
    .replace(/\s*```$/, "");

type Found = Pick<WrittenCalls, "calls" | "fault">;

/** Undefined if more follows than calls: then the answer is about them. */
function readMarked(written: string, tools: readonly OfferedTool[]): Found | undefined {
  const bodies: string[] = [];
  const rest = written
    .replaceAll(/<tool_call>([\s\S]*?)(?:<\/tool_call>|(?=<tool_call>)|$)/g, (_, body: string) => keep(bodies, body))
    .replaceAll(/<function=[^>]+>[\s\S]*?(?:<\/function>|$)/g, (body) => keep(bodies, body))
    .replaceAll(/\[TOOL_CALLS\]([\s\S]*)$/g, (_, body: string) => keep(bodies, body))
    .replaceAll(
      /<\|tool_calls?(?:_begin|_start)?\|>([\s\S]*?)(?:<\|[\w/]*tool_calls?(?:_end)?\|>|$)/g,
      (_, body: string) => keep(bodies, body),
    );
  if (rest.trim() !== "") return undefined;
  return join(bodies.map((body) => readBody(body.trim(), tools)));
}

function keep(bodies: string[], body: string): string {
  bodies.push(body);
  return "";
}

const UNREADABLE: Found = { calls: [], fault: "it could not be read" };

function join(parts: Found[]): Found {
  const fault = parts.find((part) => part.fault)?.fault;
  return fault || parts.length === 0
    ? { calls: [], fault: fault ?? UNREADABLE.fault }
    : { calls: parts.flatMap(({ calls }) => calls) };
}

function readBody(body: string, tools: readonly OfferedTool[]): Found {
  const xml = /^<function=([^>]+)>([\s\S]*?)(?:<\/function>)?$/.exec(body);
  if (xml) {
    const [, name = "", inner = ""] = xml;
    const record = parseJson(inner);
    return isRecord(record)
      ? fit(name, record, tools)
      : fitTexts(name, pairs(inner, /<parameter=([^>]+)>\n?([\s\S]*?)\n?<\/parameter>/g), tools);
  }
  const glm = /^([\w.:/-]+)\s*(<arg_key>[\s\S]*)?$/.exec(body);
  if (glm)
    return fitTexts(
      glm[1]!,
      pairs(glm[2] ?? "", /<arg_key>([\s\S]*?)<\/arg_key>\s*<arg_value>([\s\S]*?)<\/arg_value>/g),
      tools,
    );
  const named = /^([\w.-]+)\s*(?:\[ARGS\])?\s*(\{[\s\S]*\})$/.exec(body);
  const record = named && parseJson(named[2]!);
  if (named && isRecord(record)) return fit(named[1]!, record, tools);
  return readRecords(body, tools, true) ?? UNREADABLE;
}

const pairs = (text: string, pattern: RegExp): Record<string, string> =>
  Object.fromEntries([...text.matchAll(pattern)].map(([, name, value]) => [name!.trim(), value!]));

/** Without a mark, only records that name an offered tool and its arguments are calls. */
function readRecords(written: string, tools: readonly OfferedTool[], isMarked = false): Found | undefined {
  const parsed = parseJson(written);
  const inner = isRecord(parsed) && Array.isArray(parsed.tool_calls) ? parsed.tool_calls : parsed;
  const records = Array.isArray(inner) ? inner : [inner];
  const calls = records.map(readRecord);
  const isCall = calls.length > 0 && calls.every((call) => call && (isMarked || findTool(call.name, tools)));
  return isCall ? join(calls.map((call) => fit(call!.name, call!.input, tools))) : undefined;
}

function readRecord(record: unknown): { name: string; input: Record<string, unknown> } | undefined {
  if (!isRecord(record)) return undefined;
  if (isRecord(record.function)) return readRecord(record.function);
  const name = record.name ?? record.tool ?? record.tool_name ?? record.function;
  const given = record.arguments ?? record.parameters ?? record.args ?? record.input ?? record.tool_input;
  const input = typeof given === "string" ? parseJson(given) : given;
  // The definition of a tool says what its arguments are.
  if (isRecord(input) && input.type === "object" && isRecord(input.properties)) return undefined;
  return typeof name === "string" && isRecord(input) ? { name, input } : undefined;
}

function fitTexts(name: string, given: Record<string, string>, tools: readonly OfferedTool[]): Found {
  const tool = findTool(name, tools);
  return fit(name, tool ? readTexts(tool, given) : given, tools);
}

function fit(name: string, given: Record<string, unknown>, tools: readonly OfferedTool[]): Found {
  const tool = findTool(name, tools);
  if (!tool) return { calls: [], fault: `there is no tool "${name}"` };
  const input = readArguments(tool, given);
  const missing = missingArguments(tool, input);
  if (missing.length > 0) return { calls: [], fault: `"${tool.name}" also needs ${missing.join(", ")}` };
  return { calls: [{ name: tool.name, arguments: input }] };
}
