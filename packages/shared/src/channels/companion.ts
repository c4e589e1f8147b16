// The guided companion. Answered for the main window only.
import type { CompanionCatalog, CompanionTurn, CompanionTurnInput } from "../types/companion.ts";
import { type ByChannel, request } from "./request.ts";

export const COMPANION_REQUESTS = {
  catalog: request("companion:catalog").as<() => CompanionCatalog>(0),
  /** The next step on the way to the user's goal. */
  agentTurn: request("companion:agent-turn").as<(request: CompanionTurnInput) => CompanionTurn>(1),
};

export type CompanionRequests = ByChannel<typeof COMPANION_REQUESTS>;

export interface CompanionEvents {
  /** To the main window: someone signed in or out. */
  "companion:changed": [];
}
