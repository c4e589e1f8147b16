// What the launcher of an installed build starts. It builds and installs nothing. When the program wishes to go on with a newer
// version, this script tries that one, and comes back to its own when it fails.
import { mkdirSync } from "node:fs";
import { basename, join } from "node:path";
import { findBrowser, NO_BROWSER } from "../../src/host/browser/find.ts";
import { findOwnCaches } from "../../src/host/compile-cache.mjs";
import { hasScreen } from "../../src/host/screen.ts";
import { START_DONE } from "../../src/host/start-state.ts";
import { findDataRoot } from "../../src/main/lib/storage/data-root.mjs";
import { findInstallation, removeOldCaches, removeOldVersions } from "../../src/main/lib/updater/installation.ts";
import { programEnvironment } from "../start/environment.ts";
import { runProgram } from "../start/program.ts";
import { prepareThreads } from "../start/threads.ts";
import { linkPackages } from "./link-packages.ts";
import { tryVersion } from "./try-version.ts";

/** Only the build itself says where logins and conversations go. With its own service, the phone's address is the person's. */
const ADDRESS_VARIABLES = ["VELMORA_PERSONAL_API_URL", "VELMORA_PERSONAL_MODEL_GATEWAY"];

const root = join(import.meta.dirname, "../..");
const home = findInstallation(root);

try {
  process.exit(await start());
} catch (error) {
  // From the system's menu there is no terminal. A version on trial leaves it to the old one to tell.
  const { tellFailedStart } = await import("../start/failed-start.ts");
  await tellFailedStart(error, { inWindow: !process.connected && !process.env.VELMORA_PERSONAL_TEST_HOME });
  process.exit(1);
}

async function start(): Promise<number> {
  for (const name of ADDRESS_VARIABLES) delete process.env[name];
  linkPackages(root);
  const { root: dataRoot, test } = findDataRoot();
  mkdirSync(dataRoot, { recursive: true, mode: 0o700 });
  if (hasScreen() && !findBrowser()) throw new Error(`${NO_BROWSER}Velmora 用它来显示窗口。`);
  await prepareThreads(root, []);
  const env = programEnvironment(process.env);
  let args = process.argv.slice(2);
  let failedVersion: string | undefined;
  for (;;) {
    const { exitCode, switchTo } = await runProgram({
      root,
      dataRoot,
      test,
      env,
      args,
      state: { failedVersion },
      onStartDone,
    });
    if (!switchTo && exitCode !== 0) throw new Error(`Velmora 意外结束了。详情见 ${join(dataRoot, "logs")}`);
    if (!switchTo || !home) return exitCode;
    const outcome = await tryVersion(home, switchTo);
    if (outcome !== "failed") return outcome;
    [failedVersion, args] = [switchTo, []];
  }
}

function onStartDone(): void {
  if (process.connected) process.send?.(START_DONE, undefined, undefined, () => {});
  if (!home) return;
  removeOldVersions(home, basename(root)).catch((error) => console.warn("Old versions stay for now:", error));
  removeOldCaches(home, findOwnCaches()).catch((error) => console.warn("Their compiled code stays for now:", error));
}
