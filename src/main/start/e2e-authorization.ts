// Decides whether the program may run as a test. An installed program may only do so with a temporary data folder.
import { basename, isAbsolute } from "node:path";
import { resolveVelmoraDataMode } from "../lib/storage/data-paths.ts";
import { isOwnTemporaryFolder } from "../lib/storage/data-root.mjs";

const PACKAGED_PREFIX = "velmora-packaged-smoke-";

/** Throws if the start isn't allowed. */
export function authorizeVelmoraE2eRuntime(packaged: boolean, env: NodeJS.ProcessEnv = process.env): void {
  if (env.VELMORA_E2E !== "1") return;
  const { VELMORA_E2E_DATA_DIR: folder, VELMORA_E2E_DATA_MODE: mode } = env;
  if (!folder || !isAbsolute(folder)) throw new Error("VELMORA_E2E_DATA_DIR 必须是绝对路径");
  if (packaged) {
    if (env.VELMORA_E2E_ALLOW_PACKAGED !== "1") throw new Error("PACKAGED_E2E_NOT_AUTHORIZED");
    if (mode !== "production") throw new Error("PACKAGED_E2E_REQUIRES_PRODUCTION_DATA_MODE");
    const isIsolated = isOwnTemporaryFolder(folder) && basename(folder).startsWith(PACKAGED_PREFIX);
    if (!isIsolated) throw new Error("PACKAGED_E2E_DATA_DIR_NOT_ISOLATED");
  }
  resolveVelmoraDataMode({ isPackaged: packaged, velmoraDev: false, e2eDataMode: mode ?? "" });
}
