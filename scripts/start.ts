// The steps of `npm start`, once the dependencies are there: browser, font, pages, local personal service, and the program
// itself, until it has ended for good. `--dev` builds the pages again after each change; all other arguments go to the program.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { hasScreen } from "../src/host/screen.ts";
import { findDataRoot } from "../src/main/lib/storage/data-root.mjs";
import { announce } from "./start/announce.ts";
import { ensureBrowser } from "./start/browser.ts";
import { ensureChineseFont } from "./start/chinese-font.ts";
import { runCore } from "./start/core.ts";
import { needsLocalService, programEnvironment, serviceEnvironment } from "./start/environment.ts";
import { preparePages } from "./start/pages.ts";
import { startPersonalService } from "./start/personal-service.ts";
import { prepareSkills } from "./start/skills.ts";

const root = join(import.meta.dirname, "..");
const args = process.argv.slice(2);
const dev = args[0] === "--dev";

try {
  process.exitCode = await start(dev ? args.slice(1) : args);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
// The page builder would go on watching.
if (dev) process.exit();

async function start(programArgs: string[]): Promise<number> {
  const { root: dataRoot, test } = findDataRoot();
  mkdirSync(dataRoot, { recursive: true, mode: 0o700 });

  // Before the builds: the page builder leaves its own NODE_ENV behind, which must not reach the commands of agents.
  const env = programEnvironment(process.env);

  // Without a screen, the person's own browser elsewhere shows the program.
  ensureBrowser(test || hasScreen());
  await Promise.all([
    // `npm test` has seen to it once, for all its starts.
    test || ensureChineseFont(),
    announce("Building the pages", () => Promise.all([dev ? watchPages() : preparePages(root), prepareSkills(root)])),
  ]);
  // Both start side by side: the program needs the service only after its window has opened.
  const starting = needsLocalService(root, process.env)
    ? announce("Starting the local personal service", () => startPersonalService({ root, dataRoot, test }))
    : Promise.resolve(null);
  const lateEnv = starting.then((service) => (service ? serviceEnvironment(process.env, service.origin) : {}));
  if (dev) env.VELMORA_VERBOSE = "1";
  try {
    const core = runCore({ root, dataRoot, args: programArgs, env, lateEnv });
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, core.stop);
    const exitCode = await core.ended;
    // Its failure has ended the program, and is what the person must learn.
    await starting;
    return exitCode;
  } finally {
    await starting.then(
      (service) => service?.stop(),
      () => {},
    );
  }
}

async function watchPages(): Promise<void> {
  const builder = await import("./start/build-pages.ts");
  await builder.watchPages(root);
}
