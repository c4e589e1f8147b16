// Sends the request of a custom HTTP tool. The script of the skill "tool-builder" contains a copy of this file, so that
// its tests send the same request. So this file must not import anything of the core.
import type { ChatToolMeta } from "@velmora/shared/types/chat.ts";

const HTTP_TIMEOUT_MS = 30_000;
const PLACEHOLDER = /\{\{(\w+)\}\}/g;
const JSON_STRING_OR_PLACEHOLDER = /"(?:[^"\\]|\\.)*"|\{\{(\w+)\}\}/g;

type Arguments = Record<string, unknown>;

/** Returns the text, or the value of a JSON answer. The proxy of the settings isn't used. */
export async function executeHttpRequest(
  args: Arguments,
  config: NonNullable<ChatToolMeta["httpConfig"]>,
): Promise<unknown> {
  const { urlTemplate, method, bodyTemplate, resultPath } = config;
  const headers = new Headers({ "Content-Type": "application/json" });
  for (const [name, value] of Object.entries(config.headers ?? {})) headers.set(name, value);
  const isJson = /json/i.test(headers.get("Content-Type")!) && /^\s*[{["]/.test(bodyTemplate ?? "");
  const response = await fetch(fill(urlTemplate, args, encodeURIComponent), {
    method,
    headers,
    body: method === "POST" && bodyTemplate ? (isJson ? fillJson : fill)(bodyTemplate, args) : undefined,
    signal: AbortSignal.timeout(HTTP_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`HTTP ${response.status}: ${await response.text()}`);
  if (!response.headers.get("Content-Type")?.includes("application/json")) return response.text();
  const result: unknown = await response.json();
  const part = resultPath ? resultPath.split(".").reduce(member, result) : undefined;
  return part === undefined ? result : part;
}

function fill(template: string, args: Arguments, encode = (text: string) => text): string {
  return template.replace(PLACEHOLDER, (_, name: string) => encode(textOf(member(args, name))));
}

/** Each argument stays one value. Quotes and commas in it can't end a string or add a field. */
function fillJson(template: string, args: Arguments): string {
  return template.replace(JSON_STRING_OR_PLACEHOLDER, (string, name: string | undefined) => {
    if (name === undefined) return fill(string, args, (text) => JSON.stringify(text).slice(1, -1));
    const value = member(args, name) ?? null;
    return typeof value === "string" && isJsonValue(value) ? value : JSON.stringify(value);
  });
}

function isJsonValue(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

function textOf(value: unknown): string {
  return typeof value === "object" && value !== null ? JSON.stringify(value) : String(value ?? "");
}

function member(holder: unknown, key: string): unknown {
  return typeof holder === "object" && holder !== null && Object.hasOwn(holder, key)
    ? (holder as Arguments)[key]
    : undefined;
}
