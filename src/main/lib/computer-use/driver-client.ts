// The core's connection to the process of the driver.
import { join } from "node:path";
import type { Utility } from "../../../host/host.ts";
import type { DriverArguments, DriverModule, DriverTool } from "./driver.ts";

export type DriverOrder =
  | { kind: "load" | "read-permissions" | "request-permissions" | "create" | "shutdown" }
  | { kind: "call"; tool: DriverTool; args: DriverArguments }
  /** Aborts the request with the same id. */
  | { kind: "abort" };

export interface DriverRequest {
  id: number;
  order: DriverOrder;
}

export type DriverReply = { id: number; result: unknown } | { id: number; error: string };

const ENTRY = join(import.meta.dirname, "driver-process.ts");
/** If the driver hasn't stopped after this time, its process is killed, so that it doesn't go on typing. */
const STOP_LIMIT_MS = 2000;
const PROCESS_ENDED = "电脑操作组件已退出，本次操作可能只执行了一部分；请先重新观察窗口，再继续。";

/** Fails if the component can't be loaded. */
export async function forkDriverModule(utility: Utility): Promise<DriverModule> {
  const child = utility.fork(ENTRY, { name: "Velmora Computer Use", env: process.env as Record<string, string> });
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  const ended = Promise.withResolvers<void>();
  let failure: Error | undefined;
  let hasEnded = false;
  let lastId = 0;

  function end(): void {
    hasEnded = true;
    ended.resolve();
    for (const { reject } of waiting.values()) reject(failure ?? new Error(PROCESS_ENDED));
  }
  child.on("exit", end);
  child.on("error", (error) => {
    console.error("[电脑操作] 驱动进程出错:", error);
    failure = error;
    if (child.pid === undefined) end();
  });
  child.on("message", (value) => {
    const reply = value as DriverReply;
    if ("error" in reply) waiting.get(reply.id)?.reject(new Error(reply.error));
    else waiting.get(reply.id)?.resolve(reply.result);
  });

  async function ask<Result>(order: DriverOrder, signal?: AbortSignal): Promise<Result> {
    signal?.throwIfAborted();
    if (hasEnded) throw new Error(PROCESS_ENDED);
    const id = ++lastId;
    const answer = Promise.withResolvers<unknown>();
    let killer: NodeJS.Timeout | undefined;
    const abort = () => {
      child.post({ id, order: { kind: "abort" } } satisfies DriverRequest);
      killer = setTimeout(() => child.kill(), STOP_LIMIT_MS);
    };
    waiting.set(id, answer);
    signal?.addEventListener("abort", abort, { once: true });
    child.post({ id, order } satisfies DriverRequest);
    try {
      return (await answer.promise) as Result;
    } catch (error) {
      throw signal?.aborted ? signal.reason : error;
    } finally {
      waiting.delete(id);
      clearTimeout(killer);
      signal?.removeEventListener("abort", abort);
    }
  }

  await ask({ kind: "load" });
  return {
    readPermissions: () => ask({ kind: "read-permissions" }),
    requestPermissions: () => ask({ kind: "request-permissions" }),
    createDriver: () => ask({ kind: "create" }),
    callTool: (tool, args, signal) => ask({ kind: "call", tool, args }, signal),
    async shutdown() {
      const killer = setTimeout(() => child.kill(), STOP_LIMIT_MS);
      child.post({ id: ++lastId, order: { kind: "shutdown" } } satisfies DriverRequest);
      await ended.promise;
      clearTimeout(killer);
    },
    ended: ended.promise,
  };
}
