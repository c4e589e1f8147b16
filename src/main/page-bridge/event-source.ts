// Subscriptions of a page to what the core tells it. Some events ask the page to open something, and may come before it
// listens: they wait for their first listener.
import type { Events } from "@velmora/shared/channels/index.ts";
import type { PageTransport } from "../../host/bridge/page-transport.ts";

const KEPT: readonly (keyof Events)[] = [
  "tray:open-agent-session",
  "tray:create-session",
  "quick-task:open-session",
  "voice-dictation:indicator-state",
];

type Listener = (...values: unknown[]) => void;
type Subscribe = (listener: Listener) => () => void;

export function createEventSource({ on }: Pick<PageTransport, "on">): PageTransport["on"] {
  const kept = new Map<string, Subscribe>(KEPT.map((channel) => [channel, keepEvents(on, channel)]));
  return (channel, listener) => kept.get(channel)?.(listener) ?? on(channel, listener);
}

function keepEvents(on: PageTransport["on"], channel: string): Subscribe {
  const listeners = new Set<{ hear: Listener }>();
  let early: unknown[][] | null = [];

  const tell = (values: unknown[]): void => {
    for (const { hear } of [...listeners]) {
      try {
        hear(...values);
      } catch (error) {
        // Must not hold up the listeners and events behind.
        reportError(error);
      }
    }
  };
  const release = (): void => {
    if (!early || listeners.size === 0) return;
    const waiting = early;
    early = null;
    waiting.forEach(tell);
  };
  on(channel, (...values) => (early ? void early.push(values) : tell(values)));

  return (listener) => {
    const entry = { hear: listener };
    listeners.add(entry);
    // The subscribing call returns first: its caller may need what it gives back.
    queueMicrotask(release);
    return () => void listeners.delete(entry);
  };
}
