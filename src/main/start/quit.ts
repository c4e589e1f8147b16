// Quitting takes two passes. First the running work is paused, so that it can go on after the next start; then the services
// are stopped. The host ends the program when both are over, however often it is asked meanwhile.
import type { App } from "../../host/host.ts";
import type { QuitStep, StartContext } from "./start-context.ts";

/** What is paused is on the disk at every step, so nothing is lost when the time is up. */
const SUSPEND_LIMIT_MS = 15_000;
const CLEAN_UP_LIMIT_MS = 5000;

/** A start that ends before its services are made has none to stop. */
export class ServicesNotReadyError extends Error {}

export interface QuitSteps {
  /** One after another. */
  suspend: readonly QuitStep[];
  /** Begun in their order; none waits for the one before. */
  cleanUp: readonly QuitStep[];
}

export interface Quitting {
  isQuitting(): boolean;
  /** Before that there is nothing to pause or to stop. */
  use(steps: QuitSteps, context: StartContext): void;
}

export function createQuitting(app: Pick<App, "onQuitRequest" | "quit">): Quitting {
  let phase: "running" | "ending" | "over" = "running";
  let endServices = async (): Promise<void> => {};

  app.onQuitRequest((event) => {
    if (phase === "over") return;
    event.preventDefault();
    if (phase === "ending") return;
    phase = "ending";
    void endServices().then(() => {
      phase = "over";
      app.quit();
    });
  });

  return {
    isQuitting: () => phase !== "running",
    use({ suspend, cleanUp }, context) {
      endServices = async () => {
        await suspendWork(suspend, context);
        await within(CLEAN_UP_LIMIT_MS, () => Promise.all(cleanUp.map((step) => runStep(step, context))));
      };
    },
  };
}

export function suspendWork(steps: readonly QuitStep[], context: StartContext): Promise<void> {
  return within(SUSPEND_LIMIT_MS, async () => {
    for (const step of steps) await runStep(step, context);
  });
}

async function runStep(step: QuitStep, context: StartContext): Promise<void> {
  try {
    await step.run(context);
  } catch (error) {
    // It would bury the reason why the start has ended.
    if (!(error instanceof ServicesNotReadyError)) console.error(`[退出] ${step.name} 失败:`, error);
  }
}

async function within(limit: number, work: () => Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, limit);
  });
  await Promise.race([work(), late]);
  clearTimeout(timer);
}
