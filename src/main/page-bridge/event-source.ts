// Lets pages subscribe to events of the core. Some events tell the page to open something and may come before it
// subscribes, so they wait for the first listener.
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
        // Reported without throwing, so that the other listeners are still called.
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
    // Delayed, since the caller may need the returned function first.
    queueMicrotask(release);
    return () => void listeners.delete(entry);
  };
}
