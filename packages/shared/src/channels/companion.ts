// The companion, which guides people through the program. These requests are only answered for the main window.
import type { CompanionCatalog, CompanionTurn, CompanionTurnInput } from "../types/companion.ts";
import { type ByChannel, request } from "./request.ts";

export const COMPANION_REQUESTS = {
  catalog: request("companion:catalog").as<() => CompanionCatalog>(0),
  /** Returns the next step towards the user's goal. */
  agentTurn: request("companion:agent-turn").as<(request: CompanionTurnInput) => CompanionTurn>(1),
};

export type CompanionRequests = ByChannel<typeof COMPANION_REQUESTS>;

export interface CompanionEvents {
  /** Sent to the main window when someone has signed in or out. */
  "companion:changed": [];
}
