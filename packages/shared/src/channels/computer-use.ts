// Whether agents may use the desktop.
import type { ComputerUseStatus } from "../types/computer-use.ts";

export const COMPUTER_USE_IPC_CHANNELS = {
  GET_STATUS: "computer-use:get-status",
  REQUEST_PERMISSIONS: "computer-use:request-permissions",
} as const;

export interface ComputerUseRequests {
  "computer-use:get-status": { args: []; reply: ComputerUseStatus };
  "computer-use:request-permissions": { args: []; reply: ComputerUseStatus };
}
