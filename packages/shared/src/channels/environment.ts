// Checks that the user's machine has the tools that agents need.
import type { EnvironmentCheckResult } from "../types/environment.ts";
import { type ByChannel, request } from "./request.ts";

export const ENVIRONMENT_REQUESTS = {
  /** Whether Node.js and Git are installed, and new enough. */
  checkEnvironment: request("environment:check").as<() => EnvironmentCheckResult>(0),
};

export type EnvironmentRequests = ByChannel<typeof ENVIRONMENT_REQUESTS>;
