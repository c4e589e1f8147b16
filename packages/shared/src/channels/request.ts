// How a family declares its requests: each once, under the name by which pages call it, with its channel, arguments and
// reply. The bridge, the handlers and their types follow from these tables.

export interface Request<Channel extends string, Call> {
  readonly channel: Channel;
  /** How many arguments are always sent, including absent ones: some handlers check the number. */
  readonly size: number;
  /** Never set: it only carries the type. */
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

/** What the core's handlers take and give. */
export type ByChannel<Table extends RequestTable> = {
  [Member in keyof Table as Table[Member]["channel"]]: {
    args: Parameters<CallOf<Table[Member]>>;
    reply: ReturnType<CallOf<Table[Member]>>;
  };
};

/** What pages call. */
export type Calls<Table extends RequestTable> = {
  readonly [Member in keyof Table]: (
    ...args: Parameters<CallOf<Table[Member]>>
  ) => Promise<ReturnType<CallOf<Table[Member]>>>;
};

/** The calls that block the page until the answer is there. */
export type BlockingCalls<Table extends RequestTable> = { readonly [Member in keyof Table]: CallOf<Table[Member]> };
