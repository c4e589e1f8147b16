// What the search for tools knows of the machine it runs on. Tests bring recorded ones, so that every system's rules can be
// tried on any other.
import { existsSync } from "node:fs";
import { posix, win32 } from "node:path";
import { getBundledRuntimeResources, getInstallationFacts } from "../storage/installation-paths.ts";
import { execFileAsync } from "./run-command.ts";

export interface Machine {
  platform: NodeJS.Platform;
  arch: string;
  /** An installed program; one that is run from its sources imports nothing. */
  packaged: boolean;
  homeFolder: string;
  /** What ships with the program, and the tools among it. */
  resourcesFolder: string;
  runtimeFolder: string;
  /** The environment of the process: what is imported goes in here. */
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
