import { createChannel } from "../channel.ts";
import type { Caller, Channel } from "../host.ts";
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
  const channel = createChannel();
  return {
    ...channel,
    request: async (window, name, args) =>
      structuredClone(await channel.call(callerOf(window), name, structuredClone(args))),
    requestSync: (window, name, value) =>
      structuredClone(channel.callSync(callerOf(window), name, structuredClone(value))),
    message: (window, name, ...args) => void channel.post(callerOf(window), name, structuredClone(args)),
  };
}

function callerOf(window: FakeWindow): Caller {
  return { window, page: window.page };
}
