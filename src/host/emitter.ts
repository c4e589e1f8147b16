// Events of the host's objects. If a listener throws, this is logged, and the others are still called.
import type { Holdable, Off } from "./host.ts";

type EventTable = Record<string, (...args: never[]) => void>;

export class Emitter<Events extends EventTable> {
  readonly #listeners = new Map<keyof Events, Set<{ call: Events[keyof Events] }>>();

  on<Name extends keyof Events>(event: Name, listener: Events[Name]): Off {
    // Wrapped, so that one function added twice makes two subscriptions.
    const entry = { call: listener };
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(entry));
    return () => {
      // Removed when empty, since some names are only used for a short time, such as those of a closed tab.
      if (listeners.delete(entry) && listeners.size === 0) this.#listeners.delete(event);
    };
  }

  emit<Name extends keyof Events>(event: Name, ...args: Parameters<Events[Name]>): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) {
      try {
        const result: unknown = listener.call(...args);
        if (result instanceof Promise) result.catch((error) => report(event, error));
      } catch (error) {
        report(event, error);
      }
    }
  }
}

/** Sends an event that listeners can hold back. Returns whether one did. */
export function askListeners(emit: (event: Holdable) => void): boolean {
  let held = false;
  emit({
    preventDefault: () => {
      held = true;
    },
  });
  return held;
}

function report(event: PropertyKey, error: unknown): void {
  console.error(`[host] a listener for "${String(event)}" failed:`, error);
}
