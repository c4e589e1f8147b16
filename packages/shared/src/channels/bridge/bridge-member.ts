// How the tables of the page bridge describe a member: the channel it uses, and how many arguments travel on it. A request
// always sends that many, absent ones included, since some handlers count them. The type check compares the number with
// the channel's declaration.
import type { Events, Requests, SyncSends } from "../index.ts";

type Members<Channels extends Record<keyof Channels, { args: unknown[] }>> = Record<
  string,
  {
    [Channel in keyof Channels]: readonly [channel: Channel, args: Required<Channels[Channel]["args"]>["length"]];
  }[keyof Channels]
>;

export type RequestMembers = Members<Requests>;

export type SyncMembers = Members<SyncSends>;

/** With 0 the callback gets no value, also where the event carries one. */
export type SubscriptionMembers = Record<
  string,
  { [Event in keyof Events]: readonly [event: Event, values: 0 | Required<Events[Event]>["length"]] }[keyof Events]
>;
