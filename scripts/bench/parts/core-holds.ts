// Tells how long the running core's main thread was held during an action: so long no button of a page had an effect.
//
//   const core = watchCore();
//   await using app = await launchApp({ env: core.env });
//   const { held } = await core.during(() => person.say("你好"));
import { existsSync, mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";

/** In milliseconds. On a busy machine the thread also waits for others: then the time in which it has worked tells more. */
interface Hold {
  held: number;
  worked: number;
}

interface CoreWatch {
  /** The environment variables for the program that will be measured. */
  env: NodeJS.ProcessEnv;
  /** Returns the longest time that the main thread was blocked during the action. */
  during(action: () => Promise<unknown>): Promise<Hold>;
}

/** A hold is noted when it is over. */
const NOTED_AFTER_MS = 300;

export function watchCore(): CoreWatch {
  const file = join(mkdtempSync(join(tmpdir(), "velmora-holds-")), "holds.jsonl");
  const hook = pathToFileURL(join(import.meta.dirname, "core-holds-hook.ts"));
  return {
    env: { NODE_OPTIONS: `--import=${hook}`, VELMORA_BENCH_HOLDS: file },
    async during(action) {
      const start = Date.now();
      await action();
      await pause(NOTED_AFTER_MS);
      const lines = existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : [];
      const holds = lines.map((line): Hold & { until: number } => JSON.parse(line));
      return holds
        .filter(({ until }) => until > start)
        .reduce<Hold>((longest, hold) => (hold.held > longest.held ? hold : longest), { held: 0, worked: 0 });
    },
  };
}
