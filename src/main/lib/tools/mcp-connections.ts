// The connections to people's MCP servers. They stay open after a run, so that the next run with the same servers
// doesn't have to start them.
import { createHash } from "node:crypto";
import type { Client } from "@modelcontextprotocol/client";
import { awayDisks } from "../storage/away-disks.ts";
import {
  callMcpTool,
  closeTransport,
  connectClient,
  hasLostSession,
  isStateless,
  listAllMcpTools,
  type McpCallResult,
  type McpTool,
  REQUEST_LIMIT_MS,
} from "./mcp-client.ts";
import { type McpServerRuntimeConfig, runHolder, signsInThroughBrowser } from "./mcp-config.ts";
import { createTransport, type OpenTransport } from "./mcp-transport.ts";

const RUN_CLIENT = "velmora-pi-agent-mcp-bridge";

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
   * Sets the servers that this holder (the entries of a workspace, or a run) needs from now on. Servers that nobody
   * needs are closed after their last call. A new server with the same name waits for that, since both may use the same
   * port.
   */
  hold(holder: string, servers: Readonly<Record<string, McpServerRuntimeConfig>>): void;
  /** All holders whose names begin like this no longer need any servers. */
  release(holders: string): void;
  isNeeded(name: string, config: McpServerRuntimeConfig): boolean;
  /** Ends the connection, even while it is being opened. The next use opens a new one. */
  close(name: string, config: McpServerRuntimeConfig): void;
  /**
   * Prepares the test of a server. Returns the running one if it is the same. Otherwise closes a running one with this
   * name, unless a run uses it.
   */
  takeForTrial(name: string, config: McpServerRuntimeConfig): Promise<{ client?: Client; isOldInUse?: boolean }>;
  /** Closes all connections, including those that are being opened. Never fails. */
  dispose(): Promise<void>;
}

interface McpConnection {
  config: McpServerRuntimeConfig;
  client: Client;
  link: OpenTransport;
  /**
   * The list of tools. Kept as a promise, so that it can be dropped if the server reports a change while it is being
   * read.
   */
  tools?: Promise<McpTool[]>;
  /** How many operations are in progress. */
  uses: number;
  /**
   * The server has forgotten the session, or isn't needed any more. The connection is closed after the last operation.
   */
  isOver: boolean;
  /** Makes the next operation open a new connection. */
  forget(): void;
}

interface McpConnectionsNeeds {
  /** The limit for each page of a list, and for the time without progress in a call. */
  requestLimitMs?: number;
  /** Gets the error output of programs that sign in through the browser. */
  onErrorOutput?: (config: McpServerRuntimeConfig, text: string) => void;
}

export function createMcpConnections({
  requestLimitMs = REQUEST_LIMIT_MS,
  onErrorOutput,
}: McpConnectionsNeeds = {}): McpConnections {
  /** Contains promises, so that two callers at the same time share one attempt. */
  const connections = new Map<string, Promise<McpConnection>>();
  const links = new Set<OpenTransport>();
  /** The connections that are being opened, by key. */
  const opening = new Map<string, { config: McpServerRuntimeConfig; giveUp(): Promise<void> }>();
  let isDisposed = false;
  /** The keys of the servers that each holder needs. */
  const needs = new Map<string, ReadonlySet<string>>();
  /** For each server name, the promise that its old connection is closed. */
  const closing = new Map<string, Promise<unknown>>();

  const close = (name: string, key: string): void => {
    const attempt = connections.get(key);
    if (!attempt) return;
    connections.delete(key);
    const givenUp = opening.get(key)?.giveUp();
    const end = attempt.then(
      (connection) => {
        connection.isOver = true;
        return connection.uses === 0 ? closeTransport(connection.link) : undefined;
      },
      () => {},
    );
    const whole = Promise.all([closing.get(name), givenUp, end]).finally(() => {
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
    if (isDisposed) throw new Error("Velmora正在退出");
    if (config.cwd) await awayDisks.ask([config.cwd]);
    const listener = signsInThroughBrowser(config) && onErrorOutput;
    const link = createTransport(name, config, listener ? (text) => listener(config, text) : undefined);
    if (!link) throw new Error(`无法创建 MCP transport: ${name}`);
    links.add(link);
    const key = keyOf(name, config);
    const givenUp = Promise.withResolvers<never>();
    const unfinished = {
      config,
      giveUp() {
        givenUp.reject(new Error("连接已取消"));
        return closeTransport(link);
      },
    };
    opening.set(key, unfinished);
    const connecting = connectClient(name, config, link, RUN_CLIENT, () => {
      links.delete(link);
      forget();
    });
    const client = await Promise.race([connecting, givenUp.promise]).finally(() => {
      if (opening.get(key) === unfinished) opening.delete(key);
    });
    const connection: McpConnection = { config, client, link, uses: 0, isOver: false, forget };
    client.setNotificationHandler("notifications/tools/list_changed", () => {
      connection.tools = undefined;
    });
    return connection;
  };

  const connect = (name: string, config: McpServerRuntimeConfig): Promise<McpConnection> => {
    const key = keyOf(name, config);
    const known = connections.get(key);
    if (known) return known;
    // Only forgets this connection, and not a newer one.
    const forget = () => void (connections.get(key) === attempt && connections.delete(key));
    const attempt: Promise<McpConnection> = open(name, config, forget);
    connections.set(key, attempt);
    attempt.catch(forget);
    return attempt;
  };

  const use = async <Result>(connection: McpConnection, operation: (connection: McpConnection) => Promise<Result>) => {
    connection.uses++;
    try {
      return await operation(connection);
    } catch (error) {
      if (hasLostSession(connection.link, error)) {
        connection.isOver = true;
        connection.forget();
      }
      throw error;
    } finally {
      connection.uses--;
      if (connection.isOver && connection.uses === 0) void closeTransport(connection.link);
    }
  };

  /** If the server has forgotten the session, a new connection is opened and the operation repeated once. */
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
      if (!hasLostSession(connection.link, error) || signal?.aborted) throw error;
      console.warn(`[Pi MCP] MCP 服务器 ${name} Session 已失效，正在重新握手`);
    }
    return use(await connect(name, config), operation);
  };

  const readTools = (connection: McpConnection): Promise<McpTool[]> => {
    connection.tools ??= listAllMcpTools(connection.client, requestLimitMs).catch((error) => {
      connection.tools = undefined;
      throw error;
    });
    return connection.tools;
  };

  return {
    listTools: (name, config) =>
      run(name, config, (connection) => {
        // It doesn't tell of changes by itself.
        if (isStateless(connection.client)) connection.tools = undefined;
        return readTools(connection);
      }),
    callTool: (name, config, tool, input, signal) =>
      run(
        name,
        config,
        async (connection) => {
          const { client } = connection;
          // Parts of the input are sent as headers, too, if the tool says so.
          const tools = isStateless(client) ? await readTools(connection) : [];
          const definition = tools.find((each) => each.name === tool);
          return callMcpTool(client, { name: tool, ...definition }, input, requestLimitMs, signal);
        },
        signal,
      ),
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
    isNeeded: (name, config) => isNeeded(keyOf(name, config)),
    close: (name, config) => close(name, keyOf(name, config)),
    async takeForTrial(name, config) {
      const wanted = identityOf(config);
      let isOldInUse = false;
      for (const [key, attempt] of [...connections]) {
        if (nameOf(key) !== name) continue;
        const unfinished = opening.get(key);
        // If it waits for a sign-in, the page for that may be closed already.
        const isOfUse = unfinished && identityOf(unfinished.config) === wanted && !signsInThroughBrowser(config);
        if (!isOfUse) await unfinished?.giveUp();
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

const isRun = (holder: string) => holder.startsWith(runHolder("").trimEnd());

/** Identifies the server, whatever folder it was started in. */
const identityOf = ({ cwd: _, proxyUrl: __, ...config }: McpServerRuntimeConfig) => stableStringify(config);

const nameOf = (key: string) => key.slice(0, key.lastIndexOf(":"));
export const keyOf = (name: string, config: McpServerRuntimeConfig) => `${name}:${hashConfig(config)}`;

function hashConfig(config: McpServerRuntimeConfig): string {
  return createHash("sha256").update(stableStringify(config)).digest("hex").slice(0, 16);
}

/** JSON text that doesn't depend on the order of the members. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const members = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${stableStringify(member)}`).join(",")}}`;
}
