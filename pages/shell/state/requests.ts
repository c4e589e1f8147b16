// What the agents ask of the person, for each work, oldest first. A work without a question has no entry.
import type { AskUserRequest, ExitPlanRequest, PermissionRequest } from "@velmora/shared/types/agent-session.ts";
import { atom } from "jotai";
import { sessionMapAtom } from "./session-cells.ts";

export const pendingPermissionRequestsAtom = sessionMapAtom<PermissionRequest[]>("work");
export const pendingAskUserRequestsAtom = sessionMapAtom<AskUserRequest[]>("work");
export const pendingPlanApprovalsAtom = sessionMapAtom<ExitPlanRequest[]>("work");

/** A half-given answer, so that it survives a look at another work. */
export interface AskUserDraft {
  activeTab: number;
  focusedOptIdx: number;
  answers: Record<string, unknown>;
}

/** By request id. */
export const askUserDraftsAtom = atom(new Map<string, AskUserDraft>());
