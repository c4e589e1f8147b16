// Runs the core with its local personal service, until it has ended for good: for `npm start` and for an installed build.
import { announce } from "./announce.ts";
import { type CoreOptions, runCore } from "./core.ts";
import { needsLocalService, serviceEnvironment } from "./environment.ts";
import { startPersonalService } from "./personal-service.ts";

export interface ProgramOptions extends Omit<CoreOptions, "lateEnv"> {
  test: boolean;
}

/** Resolves when the service has ended too, so that its port is free for whatever comes next. */
export async function runProgram(options: ProgramOptions): Promise<{ exitCode: number; switchTo?: string }> {
  const { root, dataRoot, test } = options;
  // Both start side by side: the program needs the service only after its window has opened.
  const starting = needsLocalService(root, process.env)
    ? announce("Starting the local personal service", () => startPersonalService({ root, dataRoot, test }))
    : Promise.resolve(null);
  const lateEnv = starting.then((service) =>
    service ? serviceEnvironment(process.env, service.origin, service.phoneOrigin) : {},
  );
  // The error is reported below. Without this line, it would crash the process if the core fails as well.
  lateEnv.catch(() => {});
  try {
    const core = runCore({ ...options, lateEnv });
    using _asked = onAskedToEnd(core.stop);
    const exitCode = await core.ended;
    // If the service has failed, the program has ended because of that, and the person must see this error.
    await starting;
    return { exitCode, switchTo: core.switchTo() };
  } finally {
    await starting.then(
      (service) => service?.stop(),
      () => {},
    );
  }
}

/** Calls `end` at a signal, or when the channel is closed, which the start scripts of older versions do. */
export function onAskedToEnd(end: () => void): Disposable {
  const events = ["SIGINT", "SIGTERM", "SIGHUP", "disconnect"] as const;
  for (const event of events) process.on(event, end);
  return {
    [Symbol.dispose]() {
      for (const event of events) process.off(event, end);
      // A second Ctrl+C must not cut short what is left of the ending.
      if (process.listenerCount("SIGINT") === 0) process.on("SIGINT", () => {});
    },
  };
}
