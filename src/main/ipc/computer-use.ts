// Whether computer use can run on this machine, and the request for the system's permissions.
import type { ComputerUseRequests } from "@velmora/shared/channels/computer-use.ts";
import { getComputerUseStatus, requestComputerUsePermissions } from "../lib/computer-use/computer-use.ts";
import type { Handlers } from "./handlers.ts";

export const computerUseHandlers = (): Handlers<keyof ComputerUseRequests> => ({
  "computer-use:get-status": getComputerUseStatus,
  "computer-use:request-permissions": requestComputerUsePermissions,
});
