// The check of the tools that agents need. Its result is kept, to be shown until the next one.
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
