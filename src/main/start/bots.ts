// The bots at start and quit.
import type { StartContext } from "./start-context.ts";

/** Loading an SDK holds the core for almost half a second. The window gets its first answers before that. */
const START_DELAY_MS = 2000;

let delayedStart: NodeJS.Timeout | undefined;

export function startAllBridges({ services }: StartContext): void {
  delayedStart = setTimeout(() => services.bots.registry.startAllBridges(), START_DELAY_MS).unref();
}

export function stopAllBridges({ services }: StartContext): void {
  clearTimeout(delayedStart);
  services.bots.feishuRegistration.cancel();
  services.bots.registry.stopAllBridges();
}
