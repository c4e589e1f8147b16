import type { Caller, Channel, Off } from "../host.ts";
import { missingHandlerMessage, remoteErrorMessage } from "../remote-error.ts";
import type { FakeWindow } from "./fake-windows.ts";

export interface FakeChannel extends Channel {
  /** Names with a handler, in the order of their registration. */
  names(): string[];
  /** Values cross as copies, and errors as text, as they do with a real page. */
  request(window: FakeWindow, channel: string, args: unknown[]): Promise<unknown>;
  requestSync(window: FakeWindow, channel: string, value: unknown): unknown;
  /** A one-way message of a page. */
  message(window: FakeWindow, channel: string, ...args: unknown[]): void;
}

export function createFakeChannel(): FakeChannel {
  type Handler = (from: Caller, ...args: unknown[]) => unknown;
  const handlers = new Map<string, Handler>();
  const syncHandlers = new Map<string, Handler>();
  const listeners = new Map<string, Set<Handler>>();
  let missingMessage: string | null = null;

  function add(table: Map<string, Handler>, name: string, handler: Handler): Off {
    if (table.has(name)) throw new Error(`A handler for '${name}' is registered already`);
    table.set(name, handler);
    return () => {
      if (table.get(name) === handler) table.delete(name);
    };
  }

  function find(table: Map<string, Handler>, name: string): Handler {
    const handler = table.get(name);
    if (!handler) throw new Error(missingMessage ?? missingHandlerMessage(name));
    return handler;
  }

  return {
    names: () => [...handlers.keys()],
    handle: (name, handler) => add(handlers, name, handler),
    handleSync: (name, handler) => add(syncHandlers, name, handler as Handler),
    on(name, listener) {
      const all = listeners.get(name) ?? new Set();
      listeners.set(name, all.add(listener));
      return () => void all.delete(listener);
    },
    setMissingHandlerMessage(message) {
      missingMessage = message;
    },
    async request(window, channel, args) {
      try {
        return structuredClone(await find(handlers, channel)(callerOf(window), ...structuredClone(args)));
      } catch (error) {
        throw new Error(remoteErrorMessage(channel, error));
      }
    },
    requestSync(window, channel, value) {
      try {
        return structuredClone(find(syncHandlers, channel)(callerOf(window), structuredClone(value)));
      } catch (error) {
        throw new Error(remoteErrorMessage(channel, error));
      }
    },
    message(window, channel, ...args) {
      for (const listener of listeners.get(channel) ?? []) listener(callerOf(window), ...structuredClone(args));
    },
  };
}

function callerOf(window: FakeWindow): Caller {
  return { window, page: window.page };
}
