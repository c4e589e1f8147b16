// Connects the updater of an installed build with the host.
import { join } from "node:path";
import { readStartState, updateStartState } from "../../host/start-state.ts";
import { getFetchFn } from "../lib/models/proxy-fetch.ts";
import { getEffectiveProxyUrl } from "../lib/models/proxy-settings.ts";
import { getCurrentDataPaths } from "../lib/storage/config-paths.ts";
import { findInstallation } from "../lib/updater/installation.ts";
import { RELEASE_CONFIG } from "../lib/updater/release-config.ts";
import { detectInstallMode } from "../lib/updater/update-install-policy.ts";
import { createUpdaterLogger } from "../lib/updater/updater-log.ts";
import type { StartContext } from "./start-context.ts";

export function startUpdater({ host: { app, utility }, getMainWindow, updater }: StartContext): void {
  const { feedUrl, publicKey } = RELEASE_CONFIG;
  const target = `${process.platform}-${process.arch}`;
  const logFile = join(getCurrentDataPaths().logs, "updater.log");
  const log = createUpdaterLogger(logFile);
  log.info(`v${app.version} ${target}，日志：${logFile}`);
  if (!feedUrl || !publicKey) log.warn("此版本没有配置更新源或公钥，不会自动检查更新");
  updater.start({
    installMode: detectInstallMode(),
    automaticChecks: Boolean(feedUrl && publicKey) && process.env.VELMORA_E2E !== "1",
    failedVersion: readStartState().failedVersion,
    log,
    async loadClient() {
      const { createUpdateClient } = await import("../lib/updater/update-client.ts");
      const home = findInstallation(join(app.resourcesFolder, ".."));
      const getFetch = async () => getFetchFn(await getEffectiveProxyUrl());
      return createUpdateClient({ feedUrl, publicKey, home, version: app.version, target, utility, getFetch });
    },
    // Gets the window each time, since it may have been closed and opened again.
    onStatus: (status) => getMainWindow()?.page.send("updater:status-changed", status),
    switchTo(version) {
      if (updateStartState({ switchTo: version })) app.quit();
    },
  });
}
