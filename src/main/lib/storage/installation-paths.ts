// The places of the files that come with the program. What the desktop host knows about the installation is passed in
// at start, since the agent process uses this file too and has no host.
import { existsSync } from "node:fs";
import { join } from "node:path";

export interface InstallationFacts {
  packaged: boolean;
  resourcesFolder: string;
  homeFolder: string;
}

let facts: InstallationFacts | undefined;
let preparedRuntime: string | undefined;

export function setInstallationFacts(known: InstallationFacts): void {
  facts = known;
  preparedRuntime = undefined;
}

/** Undefined in a process without a host. */
export function getInstallationFacts(): InstallationFacts | undefined {
  return facts;
}

/** From now on, the tools for agents are taken from this folder. */
export function setPreparedRuntimeResources(folder: string): void {
  preparedRuntime = folder;
}

export function getBundledRuntimeResources(): string {
  return preparedRuntime ?? resourcesFolder();
}

export function getBundledDefaultSkillsDir(): string {
  return join(resourcesFolder(), "default-skills");
}

/** Contains the skills that are only installed from the market. */
export function getBundledCuratedSkillsDir(): string {
  return join(resourcesFolder(), "curated-skills");
}

export function getBundledCliPath(platform = process.platform): string | undefined {
  const script = join(resourcesFolder(), "bin", "velmora");
  // On Windows, the shell script can be used too, since the agent's shells run it.
  return (platform === "win32" ? ifPresent(`${script}.exe`) : undefined) ?? ifPresent(script);
}

export function getBundledOfficePythonPath(platform = process.platform): string | undefined {
  const interpreter = platform === "win32" ? "python.exe" : join("bin", "python3");
  return ifPresent(join(getBundledRuntimeResources(), "office-runtime", "python", interpreter));
}

export function resourcesFolder(): string {
  if (!facts) throw new Error("The installation's folders are not known: setInstallationFacts was not called");
  return facts.resourcesFolder;
}

function ifPresent(file: string): string | undefined {
  return existsSync(file) ? file : undefined;
}
