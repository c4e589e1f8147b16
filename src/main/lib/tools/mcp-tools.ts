// The tools of people's MCP servers for a run. The model finds them with the tool search, so they aren't listed in its
// prompt.
import { createHash } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { CustomToolDefinition, ToolResult } from "@velmora/shared/types/agent-runtime.ts";
import type { McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import { MCP_FAILURE } from "@velmora/shared/utils/tool-results.ts";
import { pictureTypeOf } from "../media/image-content-validation.ts";
import type { McpToolsUse, MissingServer } from "../run/run-needs.ts";
import type { McpCallResult, McpTool } from "./mcp-client.ts";
import { type McpServerRuntimeConfig, runHolder, withProxy } from "./mcp-config.ts";
import type { McpConnections } from "./mcp-connections.ts";
import { describeMcpFailure, ServerNotReadyError } from "./mcp-failure.ts";
import type { OpenMcpServers, WantedSignIns } from "./mcp-readiness.ts";
import { redactMcpError } from "./mcp-redaction.ts";
import { withShownPictures } from "./shown-pictures.ts";

type Servers = Readonly<Record<string, McpServerRuntimeConfig>>;

/** All servers that runs have used. Runs share them. */
export class McpServers {
  readonly #open: () => Promise<OpenMcpServers>;
  #opened: Promise<OpenMcpServers> | undefined;

  /** The client library is loaded with the first server. */
  constructor(
    signIns: WantedSignIns = new Set(),
    open = async () => (await import("./mcp-readiness.ts")).openMcpServers(signIns),
  ) {
    this.#open = open;
  }

  /** If a server fails or isn't ready, the run goes on without its tools. */
  async buildTools(servers: Servers, proxyUrl?: string, use?: McpToolsUse): Promise<CustomToolDefinition[]> {
    const reachable = reachableServers(servers, proxyUrl);
    if (reachable.length === 0 && !this.#opened) return [];
    const { connections, readiness } = await this.#openOnce();
    if (use) {
      const needed = Object.fromEntries(reachable);
      connections.hold(runHolder(use.sessionId), needed);
      connections.hold(use.owner, needed);
    }
    const listings = await Promise.allSettled(
      reachable.map(([name, config]) => readiness.listTools(name, config, use?.patienceFor(name) ?? "long")),
    );

    // In the order of the servers, and not of their answers: the tools must be the same as in the last run.
    const definitions = new Map<string, CustomToolDefinition>();
    const missing: MissingServer[] = [];
    const present = reachable.map(([server]) => server).filter((_server, at) => listings[at]!.status === "fulfilled");
    // Names with Chinese characters only are all the same to models.
    const namesakes = Map.groupBy(present, nameSegment);
    for (const [index, listing] of listings.entries()) {
      const [server, config] = reachable[index]!;
      if (listing.status === "rejected") {
        const reason = describeMcpFailure(listing.reason, config);
        console.error(`[Pi MCP] 连接或列出 MCP 服务器工具失败，已跳过: ${server}`, reason);
        const wantsSignIn = listing.reason instanceof ServerNotReadyError && listing.reason.wantsSignIn;
        missing.push({ server, reason, wantsSignIn });
        continue;
      }
      for (const tool of listing.value) {
        const name = freeToolName(server, tool.name, definitions);
        if (definitions.has(name)) console.warn(`[Pi MCP] 工具名冲突 ${name}，已跳过 ${server}/${tool.name}`);
        else definitions.set(name, defineTool(name, server, config, tool, connections, namesakes));
      }
    }
    use?.onMissing(missing);
    if (definitions.size > 0) console.log(`[Pi MCP] 已桥接 ${definitions.size} 个用户 MCP 工具到 Pi customTools`);
    return withShownPictures([...definitions.values()]);
  }

  /** Starts the servers of a run that will probably begin soon. */
  async prepare(owner: string, servers: Servers, proxyUrl?: string): Promise<void> {
    const reachable = reachableServers(servers, proxyUrl);
    if (reachable.length === 0) return;
    const { connections, readiness } = await this.#openOnce();
    connections.hold(owner, Object.fromEntries(reachable));
    for (const server of reachable) readiness.prepare(...server);
  }

  /** Starts a server that signs in through the browser. Resolves when the person has signed in. */
  async signIn(name: string, config: McpServerRuntimeConfig): Promise<McpServerTestResult> {
    const { readiness } = await this.#openOnce();
    try {
      await readiness.signIn(name, config);
      return { success: true, message: "已连上，从下一条消息起就能用它的工具" };
    } catch (error) {
      return { success: false, message: `没有连上：${describeMcpFailure(error, config)}` };
    }
  }

  async waitsForSignIn(name: string, config: McpServerRuntimeConfig): Promise<boolean> {
    return (await this.#openOnce()).readiness.waitsForSignIn(name, config);
  }

  /** Tests an entry as it stands in a form. Never rejects. */
  async test(name: string, config: McpServerRuntimeConfig, proxyUrl?: string): Promise<McpServerTestResult> {
    // Imported here, because it is large and rarely needed.
    const { testMcpServerConnection } = await import("./mcp-connection-test.ts");
    const { connections, readiness } = await this.#openOnce();
    const result = await testMcpServerConnection(name, config, proxyUrl, connections);
    if (result.success) readiness.forgetFailure(name, withProxy(config, proxyUrl));
    return result;
  }

  /** Called when the entries of a workspace have changed. Servers that nobody needs any more are closed. */
  async hold(holder: string, servers: Servers, proxyUrl?: string): Promise<void> {
    (await this.#opened)?.connections.hold(holder, Object.fromEntries(reachableServers(servers, proxyUrl)));
  }

  /** Called when a run has ended, or when entries were removed. `holders` stands for all names that begin with it. */
  async release(holders: string): Promise<void> {
    (await this.#opened)?.connections.release(holders);
  }

  async dispose(): Promise<void> {
    const opened = await this.#opened;
    opened?.readiness.dispose();
    await opened?.connections.dispose();
  }

  #openOnce(): Promise<OpenMcpServers> {
    this.#opened ??= this.#open().catch((error) => {
      // The next run tries again.
      this.#opened = undefined;
      throw error;
    });
    return this.#opened;
  }
}

const reachableServers = (servers: Servers, proxyUrl?: string) =>
  Object.entries(servers)
    .filter(([, { type }]) => type === "stdio" || type === "http" || type === "sse")
    .map(([name, config]) => [name, withProxy(config, proxyUrl)] as const);

function defineTool(
  name: string,
  server: string,
  config: McpServerRuntimeConfig,
  tool: McpTool,
  connections: McpConnections,
  namesakes: ReadonlyMap<string, readonly string[]>,
): CustomToolDefinition {
  const servers = namesakes.get(nameSegment(server))!;
  const own = tool.description || `Call MCP tool ${tool.name} from server ${server}`;
  const description = servers.length > 1 ? `[${server}] ${own}` : own;
  return {
    name,
    label: name,
    description,
    promptSnippet: `${name}: ${description}`,
    exposure: "deferred",
    namespace: { name: `mcp__${nameSegment(server)}`, description: servers.join("、") },
    annotations: tool.annotations,
    parameters: inputSchema(objectSchema(tool.inputSchema) ?? { type: "object", properties: {} }),
    outputSchema: resultSchema(objectSchema(tool.outputSchema) ?? ANY_OBJECT),
    async execute(_id, input, signal) {
      try {
        const result = await connections.callTool(server, config, tool.name, isRecord(input) ? input : {}, signal);
        return convertMcpResult(result);
      } catch (error) {
        throw new Error(redactMcpError(error, config));
      }
    },
  };
}

export function mcpToolName(server: string, tool: string): string {
  return `mcp__${nameSegment(server)}__${nameSegment(tool)}`;
}

/** The limit of model services. With a longer name, every request of the session would fail. */
const MAX_NAME_LENGTH = 64;

/** If a name is too long, or the same as another one after it was converted, a mark is added. */
function freeToolName(server: string, tool: string, taken: ReadonlyMap<string, unknown>): string {
  const name = mcpToolName(server, tool);
  if (name.length <= MAX_NAME_LENGTH && !taken.has(name)) return name;
  const mark = createHash("sha256").update(`${server}\0${tool}`).digest("hex").slice(0, 8);
  return `${name.slice(0, MAX_NAME_LENGTH - mark.length - 1)}_${mark}`;
}

/** Converts a name, since models only accept Latin letters, digits and underscores. */
function nameSegment(name: string): string {
  const segment =
    name
      .replace(/[^A-Za-z0-9_]+/g, "_")
      .replace(/_+/g, "_")
      .replace(/^_|_$/g, "") || "unnamed";
  return /^\d/.test(segment) ? `_${segment}` : segment;
}

function objectSchema(schema: unknown): object | undefined {
  return isRecord(schema) && schema.type === "object" ? schema : undefined;
}

/** Some model services refuse schemas with these at the top. The server still checks its arguments itself. */
const REFUSED_AT_THE_TOP = ["anyOf", "oneOf", "allOf", "enum", "not"];

function inputSchema(schema: object): object {
  return Object.fromEntries(Object.entries(schema).filter(([keyword]) => !REFUSED_AT_THE_TOP.includes(keyword)));
}

const ANY_OBJECT = { type: "object", additionalProperties: true };

function resultSchema(structuredContent: object): object {
  const properties = {
    content: { type: "array", items: ANY_OBJECT },
    isError: { type: "boolean" },
    _meta: ANY_OBJECT,
    structuredContent,
  };
  return { ...ANY_OBJECT, properties };
}

// --- Results ---------------------------------------------------------------------------------------------------------

const MAX_RESULT_CHARACTERS = 100_000;

type Part = ToolResult["content"][number];

const textPart = (text: string): Part => ({ type: "text", text });

export function convertMcpResult(result: McpCallResult): ToolResult {
  const { content, toolResult, structuredContent, isError } = result;
  const parts: Part[] = Array.isArray(content) ? content.map(convertBlock) : [];
  // The old form of a result, for which the library adds an empty list of contents.
  if (parts.length === 0 && toolResult !== undefined) {
    parts.push(textPart(typeof toolResult === "string" ? toolResult : toJson(toolResult)));
  }
  if (structuredContent !== undefined && !isSaid(structuredContent, parts))
    parts.push(textPart(`structuredContent:\n${toJson(structuredContent)}`));
  if (parts.length === 0) parts.push(textPart(toJson(result)));
  if (isError === true) parts.unshift(textPart(MCP_FAILURE));
  const { _meta, ...structured } = result;
  return { content: limitTexts(parts), details: result, structuredContent: structured };
}

/**
 * Servers send a result also as texts, for clients that read nothing else: the whole as JSON, or what stands below its only
 * name, as it is or entry by entry.
 */
function isSaid(structured: unknown, parts: readonly Part[]): boolean {
  const texts = parts.flatMap((part) => (part.type === "text" ? part.text : []));
  const [only, ...others] = Object.values(isRecord(structured) ? structured : {});
  const wanted = others.length > 0 || only === undefined ? [structured] : [structured, only];
  const parsed = texts.map((text) => parseJson(text) ?? text);
  const said = [texts, parsed, ...(texts.length === 1 ? [texts[0], parsed[0]] : [])];
  return wanted.some((value) => said.some((text) => isDeepStrictEqual(text, value)));
}

/** Shortens the texts for the model. Scripts of the agent read the structured result, which isn't shortened. */
function limitTexts(parts: Part[]): Part[] {
  let length = 0;
  const kept = parts.flatMap((part) => {
    if (part.type !== "text") return [part];
    const room = MAX_RESULT_CHARACTERS - length;
    length += part.text.length;
    return room > 0 ? [textPart(headOf(part.text, room))] : [];
  });
  if (length <= MAX_RESULT_CHARACTERS) return parts;
  const note = `[结果共 ${length} 个字符，只保留了前 ${MAX_RESULT_CHARACTERS} 个。请缩小查询范围，或在 codemode 脚本中调用此工具并筛选完整结果。]`;
  return [...kept, textPart(note)];
}

function convertBlock(block: Record<string, unknown>): Part {
  if (block.type === "text") return textPart(String(block.text));
  if (block.type === "image") {
    const data = String(block.data);
    const mimeType = pictureTypeOf(data);
    // For an unknown type of picture, a model service would refuse the whole request.
    return mimeType ? { type: "image", data, mimeType } : textPart(`[模型看不了的图片：${block.mimeType}]`);
  }
  return textPart(toJson(block));
}

function toJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
