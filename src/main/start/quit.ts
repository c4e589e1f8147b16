// Quits in two phases. First the running work is paused, so that it can be resumed after the next start. Then the
// services are stopped. After that the host ends the program, however often it was asked to quit.
import type { App } from "../../host/host.ts";
import type { QuitStep, StartContext } from "./start-context.ts";

/** Runs save each step, so nothing is lost when the time is up. */
const SUSPEND_LIMIT_MS = 15_000;
const CLEAN_UP_LIMIT_MS = 5000;

/** The start has ended before the services were created, so there is nothing to stop. */
export class ServicesNotReadyError extends Error {}

export interface QuitSteps {
  /** These steps run one after another. */
  suspend: readonly QuitStep[];
  /** These are started in their order, without waiting for each other. */
  cleanUp: readonly QuitStep[];
}

export interface Quitting {
  isQuitting(): boolean;
  /** Sets the steps. Before this is called, there is nothing to pause or stop. */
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
    // Not logged, since it would hide the error that has ended the start.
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
