// Makes the object through which a page reaches the core, member by member from the shared tables. It keeps no state and
// checks no argument: the core's handlers do.
import {
  DEFAULT_ARGUMENTS,
  GROUP_MEMBERS,
  type PageBridge,
  REQUEST_MEMBERS,
  SUBSCRIPTION_MEMBERS,
  SYNC_MEMBERS,
} from "@velmora/shared/channels/bridge/bridge.ts";
import type { PageTransport } from "../../host/bridge/page-transport.ts";
import { createEventSource } from "./event-source.ts";
import { mapValues } from "./map-values.ts";
import { MARKET_MEMBERS } from "./market-members.ts";
import { createTeamMembers } from "./team-members.ts";

type Callback = (...values: unknown[]) => void;

export function createPageBridge(transport: PageTransport): PageBridge {
  const subscribe = createEventSource(transport);

  /** Always sends so many arguments: what a caller leaves out goes as absent, and what is too much is dropped. */
  const request = (channel: string, count: number, member?: string) => {
    const standard = DEFAULT_ARGUMENTS[member as keyof typeof REQUEST_MEMBERS];
    return (...given: unknown[]) => {
      const args = Array.from({ length: count }, (_, index) => given[index]);
      if (standard && args[standard.index] === undefined) args[standard.index] = standard.value;
      return transport.invoke(channel, args);
    };
  };
  const subscription = (channel: string, count: number) => (callback: Callback) =>
    subscribe(channel, (...values) => callback(...values.slice(0, count)));
  const marketRequest =
    ([channel, ...names]: readonly [string, ...string[]]) =>
    (...args: unknown[]) =>
      transport.invoke(channel, [
        names.length > 0 ? Object.fromEntries(names.map((name, index) => [name, args[index]])) : args[0],
      ]);

  const team = createTeamMembers(transport, subscribe);
  const group = ({ requests, subscriptions }: (typeof GROUP_MEMBERS)[keyof typeof GROUP_MEMBERS]) => ({
    ...mapValues(requests, ([channel, count]: [string, number]) => request(channel, count)),
    ...mapValues(subscriptions, ([channel, count]: [string, number]) => subscription(channel, count)),
  });

  return {
    ...mapValues(REQUEST_MEMBERS, ([channel, count], member) => request(channel, count, member)),
    ...mapValues(SUBSCRIPTION_MEMBERS, ([channel, count]) => subscription(channel, count)),
    onWorkspaceFilesChanged: (callback: Callback) =>
      subscribe("agent:workspace-files-changed", (paths) => callback(onlyTexts(paths))),
    // A blocking save can overtake this one; the time tells the core which text is newer.
    saveScratchPad: (content: unknown, sentAt = Date.now()) => transport.invoke("scratch-pad:save", [content, sentAt]),
    // Absent when the core's handler failed.
    ...mapValues(
      SYNC_MEMBERS,
      ([channel]) =>
        (value: unknown) =>
          transport.sendSync(channel, value) === true,
    ),
    getPathForFile: (file: unknown) => transport.pathForFile(file),
    onWindowResize: (callback: Callback) => {
      const listener = () => callback();
      addEventListener("resize", listener);
      return () => removeEventListener("resize", listener);
    },
    companion: group(GROUP_MEMBERS.companion),
    updater: group(GROUP_MEMBERS.updater),
    kestrun: { ...team.kestrun, ...group(GROUP_MEMBERS.kestrun) },
    agentMarket: mapValues(MARKET_MEMBERS, marketRequest),
    velmoraMvp: team.velmoraMvp,
    velmoraWorkspaceSync: team.velmoraWorkspaceSync,
  } as unknown as PageBridge;
}

function onlyTexts(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : undefined;
}
