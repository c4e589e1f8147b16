// Whether agents may use the desktop.
import type { ComputerUseStatus } from "../types/computer-use.ts";
import { type ByChannel, request } from "./request.ts";

export const COMPUTER_USE_REQUESTS = {
  getComputerUseStatus: request("computer-use:get-status").as<() => ComputerUseStatus>(0),
  requestComputerUsePermissions: request("computer-use:request-permissions").as<() => ComputerUseStatus>(0),
};

export type ComputerUseRequests = ByChannel<typeof COMPUTER_USE_REQUESTS>;
