// Checks that the user's machine has the tools that agents need.
import type { EnvironmentCheckResult } from "../types/environment.ts";

export const ENVIRONMENT_IPC_CHANNELS = {
  CHECK: "environment:check",
} as const;

export interface EnvironmentRequests {
  "environment:check": { args: []; reply: EnvironmentCheckResult };
}
