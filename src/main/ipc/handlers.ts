// How a family of requests is served: a record of handlers whose arguments and replies come from the channel catalogue.
import type { Requests } from "@velmora/shared/channels/index.ts";
import type { Caller, Channel, Off } from "../../host/host.ts";

type Handler<Name extends keyof Requests> = (
  from: Caller,
  ...args: Requests[Name]["args"]
) => Requests[Name]["reply"] | Promise<Requests[Name]["reply"]>;

/** A family of several files, or one that is not complete yet, names the requests that it serves. */
export type Handlers<Name extends keyof Requests> = { readonly [Each in Name]: Handler<Each> };

export function registerHandlers(channel: Channel, handlers: Partial<Handlers<keyof Requests>>): Off {
  const offs = Object.entries(handlers).map(([name, handler]) =>
    channel.handle(name, handler as (from: Caller, ...args: unknown[]) => unknown),
  );
  return () => {
    for (const off of offs) off();
  };
}
