// How each group of channels declares its requests. A request is declared once, under the name that pages call, with
// its channel, arguments and answer. The bridge, the core's handlers and their types are made from these tables.

export interface Request<Channel extends string, Call> {
  readonly channel: Channel;
  /** How many arguments are always sent, even if some have no value, because some handlers check the number. */
  readonly size: number;
  /** Never has a value, because only its type is used. */
  readonly call?: Call;
}

type AnyCall = (...args: never[]) => unknown;

export type RequestTable = Readonly<Record<string, Request<string, AnyCall>>>;

export function request<Channel extends string>(channel: Channel) {
  return {
    as: <Call extends AnyCall>(size: Required<Parameters<Call>>["length"]): Request<Channel, Call> => ({
      channel,
      size,
    }),
  };
}

type CallOf<Entry> = Entry extends Request<string, infer Call extends AnyCall> ? Call : never;

/** The arguments and answers of the core's handlers, by channel. */
export type ByChannel<Table extends RequestTable> = {
  [Member in keyof Table as Table[Member]["channel"]]: {
    args: Parameters<CallOf<Table[Member]>>;
    reply: ReturnType<CallOf<Table[Member]>>;
  };
};

/** The functions that pages call. */
export type Calls<Table extends RequestTable> = {
  readonly [Member in keyof Table]: (
    ...args: Parameters<CallOf<Table[Member]>>
  ) => Promise<ReturnType<CallOf<Table[Member]>>>;
};

/** Functions that block the page until the core has answered. */
export type BlockingCalls<Table extends RequestTable> = { readonly [Member in keyof Table]: CallOf<Table[Member]> };
