// What the search for tools needs to know about the machine. Tests pass in recorded values, so that the rules for each
// system can be tested on any other.
import { existsSync } from "node:fs";
import { posix, win32 } from "node:path";
import { getBundledRuntimeResources, getInstallationFacts } from "../storage/installation-paths.ts";
import { execFileAsync } from "./run-command.ts";

export interface Machine {
  platform: NodeJS.Platform;
  arch: string;
  /** True for an installed program. Otherwise no variables are imported. */
  packaged: boolean;
  homeFolder: string;
  /** The folder of the files that come with the program, and that of the tools for agents. */
  resourcesFolder: string;
  runtimeFolder: string;
  /** The environment of the process, to which variables are imported. */
  env: NodeJS.ProcessEnv;
  exists(path: string): boolean;
  run: typeof execFileAsync;
}

export function thisMachine(): Machine {
  const facts = getInstallationFacts();
  if (!facts) throw new Error("The installation's folders are not known: setInstallationFacts was not called");
  return {
    platform: process.platform,
    arch: process.arch,
    packaged: facts.packaged,
    homeFolder: facts.homeFolder,
    resourcesFolder: facts.resourcesFolder,
    runtimeFolder: getBundledRuntimeResources(),
    env: process.env,
    exists: existsSync,
    run: execFileAsync,
  };
}

export function joinPath({ platform }: Machine, ...parts: string[]): string {
  return (platform === "win32" ? win32 : posix).join(...parts);
}
