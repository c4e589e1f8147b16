// A small HTTP layer: a table of routes, checked JSON bodies, and errors as `{ "detail": "…" }`. Requests with an
// `Origin` or another host's name are refused, since web pages must not use the service.

import { randomUUID } from "node:crypto";
import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { FULL_DISK_TEXT, tellsOfFullDisk } from "@velmora/shared/utils/errors/full-disk.ts";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
import type * as z from "zod";
import type { Log } from "./log.ts";

/** An error with a text for the person. */
export class ServiceError extends Error {
  readonly status: number;
  readonly headers: Record<string, string>;

  constructor(status: number, message: string, headers: Record<string, string> = {}) {
    super(message);
    this.status = status;
    this.headers = headers;
  }
}

export interface Call {
  /** The request's id in answers and in the log. */
  id: string;
  method: string;
  path: string;
  query: URLSearchParams;
  /** The parts of the path that have a colon in the route. */
  params: Record<string, string>;
  request: IncomingMessage;
  response: ServerResponse;
  /** The body after it was read. */
  bytes?: Buffer;
  /** For requests to a model: the session that has sent it. */
  session?: string;
  /** Additional values for the log: ids, model, tokens. They must not contain texts, access tokens or keys. */
  notes: Record<string, string | number>;
}

/** Returns the JSON answer. Undefined means status 204, unless the handler has written to `call.response` itself. */
export type Handler = (call: Call) => unknown;

/** The handlers, by method and path, such as "DELETE /api/model-cloud/keys/:id". */
export type Routes = Record<string, Handler>;

export interface ServerOptions {
  routes: Routes;
  log: Log;
  /** The service's own host, such as "127.0.0.1:20000". */
  host: string;
  /** For tests: called before every handler. Returns true if it has answered the request. */
  intercept?(call: Call): Promise<boolean>;
}

export interface Listener {
  listen: RequestListener;
  /** Resolves when all running handlers have ended. */
  idle(): Promise<void>;
}

export function createListener({ routes, log, host, intercept }: ServerOptions): Listener {
  const table = Object.entries(routes).map(([name, handler]) => ({ ...readRoute(name), handler }));
  const atWork = new Set<Promise<void>>();

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const started = performance.now();
    // If the address is invalid, no route matches.
    const url = URL.parse(request.url ?? "/", "http://service") ?? new URL("http://service");
    const call: Call = {
      id: randomUUID(),
      method: request.method ?? "GET",
      path: url.pathname,
      query: url.searchParams,
      params: {},
      request,
      response,
      notes: {},
    };
    response.setHeader("x-request-id", call.id);
    response.on("close", () => {
      const status = response.writableFinished ? response.statusCode : "left";
      if (call.path !== "/health") {
        log.write(`${call.method} ${call.path} ${status}`, { ms: elapsed(started), ...call.notes, request: call.id });
      }
    });

    try {
      if (request.headers.origin !== undefined || request.headers.host !== host) {
        throw new ServiceError(403, "本机服务只接受桌面程序的请求");
      }
      if (await intercept?.(call)) return;
      const found = table.find((route) => route.method === call.method && route.pattern.test(call.path));
      if (!found) throw new ServiceError(404, "本机服务没有这项功能");
      call.params = decodeParams(found.pattern.exec(call.path)?.groups);
      const reply = await found.handler(call);
      if (!response.headersSent && !response.destroyed) sendJson(response, reply === undefined ? 204 : 200, reply);
    } catch (error) {
      fail(call, error, log);
    }
  };

  return {
    listen(request, response) {
      const work = answer(request, response).finally(() => atWork.delete(work));
      atWork.add(work);
    },
    idle: async () => void (await Promise.allSettled(atWork)),
  };
}

function readRoute(name: string): { method: string; pattern: RegExp } {
  const [method = "", path = ""] = name.split(" ");
  return { method, pattern: new RegExp(`^${path.replace(/:(\w+)/g, "(?<$1>[^/]+)")}$`) };
}

function decodeParams(groups: Record<string, string> = {}): Record<string, string> {
  try {
    return Object.fromEntries(Object.entries(groups).map(([name, value]) => [name, decodeURIComponent(value)]));
  } catch {
    throw new ServiceError(404, "地址格式不正确");
  }
}

function fail(call: Call, error: unknown, log: Log): void {
  // The client has disconnected before its request was complete.
  if (call.request.destroyed && !call.request.complete) return;
  const known = error instanceof ServiceError;
  if (!known) log.write("unexpected failure", { request: call.id, error: errorText(error) });
  if (call.response.headersSent) {
    call.response.destroy();
    return;
  }
  const { status, message, headers } = known ? error : explain(error);
  sendJson(call.response, status, { detail: message }, headers);
}

/** Explains a full disk. Other errors get a general text. */
function explain(error: unknown): ServiceError {
  return tellsOfFullDisk(errorMessage(error))
    ? new ServiceError(507, FULL_DISK_TEXT)
    : new ServiceError(500, "本机服务内部错误，请查看 service.log");
}

/** The stack is logged, since errors of the database and the system contain no private data. */
function errorText(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}

function elapsed(started: number): number {
  return Math.round(performance.now() - started);
}

export function sendJson(
  response: ServerResponse,
  status: number,
  body?: unknown,
  headers: Record<string, string> = {},
): void {
  if (body === undefined) {
    response.writeHead(status, headers).end();
    return;
  }
  response.writeHead(status, { "content-type": "application/json; charset=utf-8", ...headers });
  response.end(JSON.stringify(body));
}

export async function readBytes(call: Call, limit = Number.POSITIVE_INFINITY): Promise<Buffer> {
  if (call.bytes === undefined) {
    const parts: Buffer[] = [];
    let size = 0;
    // Reads a body that is too large to its end, since the client would otherwise never get the error.
    for await (const part of call.request) {
      size += part.length;
      if (size <= limit) parts.push(part);
    }
    if (size > limit) throw new ServiceError(413, "请求内容过大");
    call.bytes = Buffer.concat(parts);
  }
  return call.bytes;
}

export async function readText(call: Call, limit?: number): Promise<string> {
  return (await readBytes(call, limit)).toString("utf8");
}

/** Reads and checks a JSON body. */
export async function readBody<Schema extends z.ZodType>(
  call: Call,
  schema: Schema,
  limit?: number,
): Promise<z.output<Schema>> {
  const text = await readText(call, limit);
  let value: unknown;
  try {
    value = text === "" ? {} : JSON.parse(text);
  } catch {
    throw new ServiceError(422, "请求内容不是有效的 JSON");
  }
  try {
    return parseWithSchema(schema, value);
  } catch (error) {
    throw new ServiceError(422, errorMessage(error, "请检查输入格式"));
  }
}

export function bearerToken(call: Call): string {
  return /^Bearer (\S+)$/i.exec(call.request.headers.authorization ?? "")?.[1] ?? "";
}
