// The connections to people's MCP servers. They outlive a run, so that the next one with the same servers starts no process
// and waits for no handshake.
import { createHash } from "node:crypto";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { SseError } from "@modelcontextprotocol/sdk/client/sse.js";
import { StreamableHTTPClientTransport, StreamableHTTPError } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import {
  CompatibilityCallToolResultSchema,
  ToolListChangedNotificationSchema,
} from "@modelcontextprotocol/sdk/types.js";
import * as z from "zod";
import { type McpServerRuntimeConfig, runHolder, startLimitMs } from "./mcp-config.ts";
import { redactMcpError } from "./mcp-redaction.ts";
import { createTransport, type OpenTransport } from "./mcp-transport.ts";

const REQUEST_LIMIT_MS = 60_000;
/** For a server that was not ready in time when it was last tried. Meanwhile it goes on starting for the run after this one. */
const SECOND_WAIT_MS = 2_000;
const MAX_PAGES = 100;
const RUN_CLIENT = "velmora-pi-agent-mcp-bridge";
const VERSION = "0.1.0";
const LOST_SESSION = /missing session id|no valid session id provided|mcp-session-id header is required/i;

/** Lenient, so that one odd tool doesn't cost the others of its server. */
const toolPageSchema = z.looseObject({
  tools: z.array(z.looseObject({ name: z.string() })),
  nextCursor: z.string().optional(),
});

export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: unknown;
  outputSchema?: unknown;
  annotations?: Record<string, unknown>;
}

export type McpCallResult = Record<string, unknown>;

export interface McpConnections {
  listTools(name: string, config: McpServerRuntimeConfig): Promise<McpTool[]>;
  callTool(
    name: string,
    config: McpServerRuntimeConfig,
    tool: string,
    input: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<McpCallResult>;
  /**
   * Tells what this holder (a project's entries, a run) needs from now on. What nobody needs any more is closed, after its last
   * call, and a server of the same name waits for that: both may want the same port.
   */
  hold(holder: string, servers: Readonly<Record<string, McpServerRuntimeConfig>>): void;
  /** Holders whose names begin so need nothing any more; their next run tells anew. */
  release(holders: string): void;
  /** Makes room for a trial of this server: gives the running one if it is the same, and else closes what no run uses. */
  takeForTrial(name: string, config: McpServerRuntimeConfig): Promise<{ client?: Client; isOldInUse?: boolean }>;
  /** Closes everything, connections under way included. Never fails. */
  dispose(): Promise<void>;
}

interface McpConnection {
  config: McpServerRuntimeConfig;
  client: Client;
  link: OpenTransport;
  /** A promise, so that news of a change during the listing makes the next run ask again. */
  tools?: Promise<McpTool[]>;
  /** Operations under way. */
  uses: number;
  /** The server has forgotten the session, or nobody needs it. The last operation under way then closes the connection. */
  isOver: boolean;
  /** The next operation gets a new connection. */
  forget(): void;
}

/** `requestLimitMs` holds for a page of a listing, and for a call since its last sign of progress. */
export function createMcpConnections(requestLimitMs = REQUEST_LIMIT_MS): McpConnections {
  /** Promises, so that two first uses at once share one attempt. */
  const connections = new Map<string, Promise<McpConnection>>();
  const links = new Set<OpenTransport>();
  /** The keys of servers that have used up their time to start. */
  const late = new Set<string>();
  let isDisposed = false;
  /** The keys that each holder needs. */
  const needs = new Map<string, ReadonlySet<string>>();
  /** By the server's name: ends that its successor waits for. */
  const closing = new Map<string, Promise<unknown>>();

  const close = (name: string, key: string): void => {
    const attempt = connections.get(key);
    if (!attempt) return;
    connections.delete(key);
    const end = attempt.then(
      (connection) => {
        connection.isOver = true;
        return connection.uses === 0 ? closeTransport(connection.link) : undefined;
      },
      () => {},
    );
    const whole = Promise.all([closing.get(name), end]).finally(() => {
      if (closing.get(name) === whole) closing.delete(name);
    });
    closing.set(name, whole);
  };
  const isNeeded = (key: string, by = (_holder: string) => true) =>
    [...needs].some(([holder, keys]) => keys.has(key) && by(holder));
  const closeUnneeded = () => {
    for (const key of [...connections.keys()]) if (!isNeeded(key)) close(nameOf(key), key);
  };

  const open = async (name: string, config: McpServerRuntimeConfig, forget: () => void): Promise<McpConnection> => {
    await closing.get(name);
    if (isDisposed) throw new Error("Velmora 正在退出");
    const link = createTransport(name, config);
    if (!link) throw new Error(`无法创建 MCP transport: ${name}`);
    links.add(link);
    const client = await connectClient(name, config, link, RUN_CLIENT, () => {
      links.delete(link);
      forget();
    });
    const connection: McpConnection = { config, client, link, uses: 0, isOver: false, forget };
    client.setNotificationHandler(ToolListChangedNotificationSchema, () => {
      connection.tools = undefined;
    });
    return connection;
  };

  const connect = (name: string, config: McpServerRuntimeConfig): Promise<McpConnection> => {
    const key = keyOf(name, config);
    const known = connections.get(key);
    if (known) return known;
    // A late end of an old connection must not remove its successor.
    const forget = () => void (connections.get(key) === attempt && connections.delete(key));
    const began = performance.now();
    const attempt: Promise<McpConnection> = open(name, config, forget);
    connections.set(key, attempt);
    attempt.then(
      () => late.delete(key),
      () => {
        forget();
        // Timers may be a little early.
        if (performance.now() - began > 0.9 * startLimitMs(config)) late.add(key);
      },
    );
    return attempt;
  };

  const use = async <Result>(connection: McpConnection, operation: (connection: McpConnection) => Promise<Result>) => {
    connection.uses++;
    try {
      return await operation(connection);
    } catch (error) {
      if (hasLostSession(connection, error)) {
        connection.isOver = true;
        connection.forget();
      }
      throw error;
    } finally {
      connection.uses--;
      if (connection.isOver && connection.uses === 0) void closeTransport(connection.link);
    }
  };

  /** A server that has forgotten the session gets one new connection, and the operation a second try. */
  const run = async <Result>(
    name: string,
    config: McpServerRuntimeConfig,
    operation: (connection: McpConnection) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> => {
    const connection = await connect(name, config);
    try {
      return await use(connection, operation);
    } catch (error) {
      if (!hasLostSession(connection, error) || signal?.aborted) throw error;
      console.warn(`[Pi MCP] MCP 服务器 ${name} Session 已失效，正在重新握手`);
    }
    return use(await connect(name, config), operation);
  };

  return {
    listTools(name, config) {
      const isLate = late.has(keyOf(name, config));
      const listing = run(name, config, (connection) => {
        connection.tools ??= listAllMcpTools(connection.client, requestLimitMs).catch((error) => {
          connection.tools = undefined;
          throw error;
        });
        return connection.tools;
      });
      return isLate ? withinLimit(listing, SECOND_WAIT_MS) : listing;
    },
    callTool: (name, config, tool, input, signal) =>
      run(name, config, ({ client }) => callMcpTool(client, tool, input, requestLimitMs, signal), signal),
    hold(holder, servers) {
      const keys = new Set(Object.entries(servers).map(([name, config]) => keyOf(name, config)));
      if (keys.size > 0) needs.set(holder, keys);
      else needs.delete(holder);
      closeUnneeded();
    },
    release(holders) {
      for (const holder of needs.keys()) if (holder.startsWith(holders)) needs.delete(holder);
      closeUnneeded();
    },
    async takeForTrial(name, config) {
      const wanted = identityOf(config);
      let isOldInUse = false;
      for (const [key, attempt] of [...connections]) {
        if (nameOf(key) !== name) continue;
        const connection = await attempt.catch(() => undefined);
        if (connection && identityOf(connection.config) === wanted) return { client: connection.client };
        if (isNeeded(key, isRun)) isOldInUse = true;
        else close(name, key);
      }
      await closing.get(name);
      return { isOldInUse };
    },
    async dispose() {
      isDisposed = true;
      connections.clear();
      await Promise.all([...links].map(closeTransport));
    },
  };
}

/** Shakes hands within the server's start-up limit. When that fails, the transport is closed. */
export async function connectClient(
  name: string,
  config: McpServerRuntimeConfig,
  link: OpenTransport,
  clientName: string,
  onClose = () => {},
): Promise<Client> {
  const client = new Client({ name: clientName, version: VERSION }, { capabilities: {} });
  let isClosed = false;
  client.onclose = () => {
    isClosed = true;
    onClose();
    void link.closeProxy();
  };
  client.onerror = (error) => {
    if (isClosed) return;
    console.error(`[Pi MCP] MCP 服务器 ${name} transport error: ${redactMcpError(error, config)}`);
    // Without its stream the connection is dead, and the library would try for ever to get the stream back.
    if (error instanceof SseError) void closeTransport(link);
  };
  try {
    const limitMs = startLimitMs(config);
    // The library's own limit holds for the handshake only, not for a server that doesn't even open its stream.
    await withinLimit(client.connect(link.transport, { timeout: limitMs }), limitMs);
    return client;
  } catch (error) {
    await closeTransport(link);
    // A program that couldn't even be started reports no end.
    onClose();
    throw error;
  }
}

async function withinLimit<Result>(work: Promise<Result>, limitMs: number): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(`MCP 服务器在 ${limitMs / 1000} 秒内没有就绪`)), limitMs);
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}

export async function closeTransport({ transport, closeProxy }: OpenTransport): Promise<void> {
  await transport.close().catch(() => {});
  await closeProxy().catch(() => {});
}

function hasLostSession({ link: { transport } }: McpConnection, error: unknown): boolean {
  if (!(transport instanceof StreamableHTTPClientTransport) || transport.sessionId === undefined) return false;
  if (!(error instanceof StreamableHTTPError)) return false;
  return error.code === 404 || (error.code === 400 && LOST_SESSION.test(error.message));
}

export async function listAllMcpTools(client: Client, timeout = REQUEST_LIMIT_MS): Promise<McpTool[]> {
  const tools: McpTool[] = [];
  const cursors = new Set<string>();
  for (let cursor: string | undefined; ; ) {
    const request = { method: "tools/list" as const, params: cursor === undefined ? {} : { cursor } };
    const page = await client.request(request, toolPageSchema, { timeout });
    tools.push(...(page.tools as McpTool[]));
    cursor = page.nextCursor;
    if (cursor === undefined) return tools;
    if (cursors.has(cursor)) throw new Error("MCP 工具分页返回重复游标");
    cursors.add(cursor);
    if (cursors.size === MAX_PAGES) throw new Error("MCP 工具分页超过 100 页限制");
  }
}

/** Not with the library's `callTool`, which refuses results that differ from the tool's own schema. */
async function callMcpTool(
  client: Client,
  name: string,
  input: Record<string, unknown>,
  timeout: number,
  signal?: AbortSignal,
): Promise<McpCallResult> {
  return client.request(
    { method: "tools/call", params: { name, arguments: input } },
    CompatibilityCallToolResultSchema,
    {
      signal,
      timeout,
      resetTimeoutOnProgress: true,
      // Only who listens is told of progress, and progress is what keeps a long call alive.
      onprogress: () => {},
    },
  );
}

const isRun = (holder: string) => holder.startsWith(runHolder("").trimEnd());

/** The server itself, wherever it was started from. */
const identityOf = ({ cwd: _, proxyUrl: __, ...config }: McpServerRuntimeConfig) => stableStringify(config);

const nameOf = (key: string) => key.slice(0, key.lastIndexOf(":"));
const keyOf = (name: string, config: McpServerRuntimeConfig) => `${name}:${hashConfig(config)}`;

function hashConfig(config: McpServerRuntimeConfig): string {
  return createHash("sha256").update(stableStringify(config)).digest("hex").slice(0, 16);
}

/** The same text whatever the order of the members. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const members = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${stableStringify(member)}`).join(",")}}`;
}
