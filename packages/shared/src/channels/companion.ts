// The guided companion. Answered for the main window only.
import type { CompanionCatalog, CompanionTurn, CompanionTurnInput } from "../types/companion.ts";

export interface CompanionRequests {
  "companion:catalog": { args: []; reply: CompanionCatalog };
  "companion:agent-turn": { args: [request: CompanionTurnInput]; reply: CompanionTurn };
}

export interface CompanionEvents {
  /** To the main window: someone signed in or out. */
  "companion:changed": [];
}
