// Replaces the core in tests and in a normal browser tab. It has all members of the real bridge. Requests without a
// prepared response fail with the real bridge's message, and tests can send any event.
import {
  GROUP_MEMBERS,
  type PageBridge,
  REQUEST_MEMBERS,
  SUBSCRIPTION_MEMBERS,
  SYNC_MEMBERS,
} from "@velmora/shared/channels/bridge/bridge.ts";

type RequestMember = keyof typeof REQUEST_MEMBERS;
type SyncMember = keyof typeof SYNC_MEMBERS;
type EventMember = keyof typeof SUBSCRIPTION_MEMBERS;

export type FakeAnswers = { -readonly [Member in RequestMember | SyncMember]?: PageBridge[Member] };

/** The arguments of a subscription's callbacks. */
export type EventValues<Member extends EventMember> = Parameters<Parameters<PageBridge[Member]>[0]>;

export interface FakeBridge {
  readonly page: PageBridge;
  /** All requests so far, in order. */
  readonly requests: { member: string; args: unknown[] }[];
  /** Adds or replaces responses. */
  answer(answers: FakeAnswers): void;
  /** Makes the member's next request fail with this text, in the same way as the core would refuse it. */
  refuseNext(member: RequestMember, text: string): void;
  /** Sends an event to all subscribers. */
  emit<Member extends EventMember>(member: Member, ...values: EventValues<Member>): void;
}

const NOT_SERVED = "此功能暂不可用";

export function createFakeBridge(answers: FakeAnswers = {}): FakeBridge {
  const known: Record<string, ((...args: never[]) => unknown) | undefined> = { ...answers };
  const refusals = new Map<string, string>();
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>();
  const requests: FakeBridge["requests"] = [];

  const request = (member: string, channel: string) => {
    return async (...args: never[]) => {
      requests.push({ member, args });
      // The real core never responds synchronously.
      await Promise.resolve();
      try {
        const refusal = refusals.get(member);
        if (refusals.delete(member)) throw new Error(refusal);
        const answer = known[member];
        if (!answer) throw new Error(NOT_SERVED);
        // The page and the core get copies, as in the real program, so that neither can change the other's objects.
        return structuredClone(await answer(...args));
      } catch (error) {
        throw new Error(`Error invoking remote method '${channel}': ${error}`);
      }
    };
  };
  const callNow = (member: string) => {
    return (...args: never[]) => {
      requests.push({ member, args });
      return known[member]?.(...args) ?? false;
    };
  };
  const subscribe = (member: string) => (callback: (...values: unknown[]) => void) => {
    // A new function for each subscription, so that the same callback can be subscribed twice.
    const listener = (...values: unknown[]) => callback(...values);
    const own = listeners.get(member) ?? new Set();
    listeners.set(member, own.add(listener));
    return () => void own.delete(listener);
  };

  const mapTable = (table: object, make: (member: string, channel: string) => unknown) =>
    Object.fromEntries(Object.entries(table).map(([member, { channel }]) => [member, make(member, channel)]));
  const groups = Object.entries(GROUP_MEMBERS).map(([name, group]) => [
    name,
    { ...mapTable(group.requests, request), ...mapTable(group.subscriptions, subscribe) },
  ]);
  const page = {
    ...mapTable(REQUEST_MEMBERS, request),
    ...mapTable(SYNC_MEMBERS, callNow),
    ...mapTable(SUBSCRIPTION_MEMBERS, subscribe),
    ...Object.fromEntries(groups),
    agentMarket: refusingGroup("agent-market", request),
    velmoraMvp: refusingGroup("velmora-mvp", request),
    getPathForFile: () => "",
    onWindowResize: subscribe("onWindowResize"),
  } as unknown as PageBridge;

  return {
    page,
    requests,
    answer: (more) => Object.assign(known, more),
    refuseNext: (member, text) => void refusals.set(member, text),
    emit: (member, ...values) => {
      for (const listener of [...(listeners.get(member) ?? [])]) listener(...structuredClone(values));
    },
  };
}

function refusingGroup(family: string, request: (member: string, channel: string) => unknown): object {
  return new Proxy({}, { get: (_target, member) => request(String(member), `${family}:${String(member)}`) });
}
