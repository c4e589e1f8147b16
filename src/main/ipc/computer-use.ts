// Requests about computer use: whether it is possible here, and asking for the system's permissions.
import type { ComputerUseRequests } from "@velmora/shared/channels/computer-use.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export const computerUseHandlers = (context: IpcContext): Handlers<keyof ComputerUseRequests> => ({
  "computer-use:get-status": () => context.services.computerUse.getStatus(),
  "computer-use:request-permissions": () => context.services.computerUse.requestPermissions(),
});
