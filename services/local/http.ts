// The service's own small HTTP layer: a table of routes, checked JSON bodies, and failures as `{ "detail": "…" }`.
// Web pages must not reach the service, so whatever comes with an `Origin`, or under another host's name, is refused.

import { randomUUID } from "node:crypto";
import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { FULL_DISK_TEXT, tellsOfFullDisk } from "@velmora/shared/utils/errors/full-disk.ts";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
import type * as z from "zod";
import type { Log } from "./log.ts";

/** A refusal with a text for the person. */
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
  /** Names the request in replies and in the log. */
  id: string;
  method: string;
  path: string;
  query: URLSearchParams;
  /** The pieces of the path that the route names with a colon. */
  params: Record<string, string>;
  request: IncomingMessage;
  response: ServerResponse;
  /** The body, once it was read. */
  bytes?: Buffer;
  /** On requests to a model: the session that asks. */
  session?: string;
  /** More to say in the log: ids, model, tokens. Never a text, a token or a key. */
  notes: Record<string, string | number>;
}

/** Gives the JSON reply; nothing means 204. A handler may also answer on `call.response` itself. */
export type Handler = (call: Call) => unknown;

/** From a method and a path, such as "DELETE /api/model-cloud/keys/:id", to its handler. */
export type Routes = Record<string, Handler>;

export interface ServerOptions {
  routes: Routes;
  log: Log;
  /** The service's own, such as "127.0.0.1:20000". */
  host: string;
  /** Comes before every handler; true when it has answered. For tests. */
  intercept?(call: Call): Promise<boolean>;
}

export interface Listener {
  listen: RequestListener;
  /** Waits for the handlers that are still at work. */
  idle(): Promise<void>;
}

export function createListener({ routes, log, host, intercept }: ServerOptions): Listener {
  const table = Object.entries(routes).map(([name, handler]) => ({ ...readRoute(name), handler }));
  const atWork = new Set<Promise<void>>();

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const started = performance.now();
    // An invalid address matches no route.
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
  // The client left in the middle of its own request.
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

/** A full disk gets an explanation for the person. Other errors don't. */
function explain(error: unknown): ServiceError {
  return tellsOfFullDisk(errorMessage(error))
    ? new ServiceError(507, FULL_DISK_TEXT)
    : new ServiceError(500, "本机服务内部错误，请查看 service.log");
}

/** The stack says where, and a database's or the system's message holds no secret of a person. */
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
    // A body that is too large is read to its end all the same, or the client would never receive the refusal.
    for await (const part of call.request) {
      size += part.length;
      if (size <= limit) parts.push(part);
    }
    if (size > limit) throw new ServiceError(413, "请求内容过大");
    call.bytes = Buffer.concat(parts);
  }
  return call.bytes;
}

export async function readText(call: Call): Promise<string> {
  return (await readBytes(call)).toString("utf8");
}

/** The checked JSON body. */
export async function readBody<Schema extends z.ZodType>(call: Call, schema: Schema): Promise<z.output<Schema>> {
  const text = await readText(call);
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
