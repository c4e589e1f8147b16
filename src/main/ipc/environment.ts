// Checks the tools that agents need. The result is shown until the next check.
import type { EnvironmentRequests } from "@velmora/shared/channels/environment.ts";
import { updateSettings } from "../lib/settings/settings-service.ts";
import type { Handlers } from "./handlers.ts";

export function environmentHandlers(): Handlers<keyof EnvironmentRequests> {
  return {
    async "environment:check"() {
      const { checkEnvironment } = await import("../lib/environment/environment-check.ts");
      const lastEnvironmentCheck = await checkEnvironment();
      updateSettings({ lastEnvironmentCheck });
      return lastEnvironmentCheck;
    },
  };
}
