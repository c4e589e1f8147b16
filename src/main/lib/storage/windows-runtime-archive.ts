// On Windows, the tools for agents come as one archive. It is checked and unpacked once, to a folder named after its
// hash. The folder only counts if it contains the mark for a complete copy.
import { createHash } from "node:crypto";
import { createWriteStream, existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { fromBufferPromise } from "yauzl";
import { renameSoon } from "../../../host/busy-files.ts";
import { getCurrentDataPaths } from "./config-paths.ts";
import { getInstallationFacts, setPreparedRuntimeResources } from "./installation-paths.ts";

const COMPLETE_MARK = ".complete";

/** Only does something in an installed build on Windows. */
export async function prepareBundledWindowsRuntime(platform = process.platform): Promise<void> {
  const installation = getInstallationFacts();
  if (platform !== "win32" || !installation?.packaged) return;
  const begun = Date.now();
  const cache = join(getCurrentDataPaths().hostUserData, "bundled-runtime");
  setPreparedRuntimeResources(await prepareWindowsRuntimeArchive(installation.resourcesFolder, cache));
  console.log(`[Windows runtime] Ready in ${Date.now() - begun}ms`);
}

/** Returns the folder with the tools. This is `resources` itself if there is no archive. */
export async function prepareWindowsRuntimeArchive(resources: string, cache: string): Promise<string> {
  const manifest = join(resources, "windows-runtime.json");
  if (!existsSync(manifest)) return resources;
  const { sha256 } = JSON.parse(await readFile(manifest, "utf8")) as { sha256?: unknown };
  if (typeof sha256 !== "string" || !/^[0-9a-f]{64}$/.test(sha256)) {
    throw new Error("Windows runtime manifest has an invalid SHA-256");
  }
  const destination = join(cache, sha256);
  if (existsSync(join(destination, COMPLETE_MARK))) return destination;

  const archive = await readFile(join(resources, "windows-runtime.zip"));
  if (createHash("sha256").update(archive).digest("hex") !== sha256) {
    throw new Error("Windows runtime archive checksum mismatch; please reinstall the application");
  }
  const staging = `${destination}.preparing`;
  await removeFolder(staging);
  try {
    await unpack(archive, staging);
    await writeFile(join(staging, COMPLETE_MARK), sha256);
    // A folder without the mark is left from a start that was interrupted.
    await removeFolder(destination);
    await renameSoon(staging, destination);
  } finally {
    await removeFolder(staging);
  }
  return destination;
}

/** The reader refuses entries whose names lead out of the folder. */
async function unpack(archive: Buffer, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  const zip = await fromBufferPromise(archive);
  for await (const entry of zip.eachEntry()) {
    const path = join(folder, entry.fileName);
    if (entry.fileName.endsWith("/")) {
      await mkdir(path, { recursive: true });
      continue;
    }
    await mkdir(dirname(path), { recursive: true });
    await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(path));
  }
}

function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 4 });
}
