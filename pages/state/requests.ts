// What the agents ask of the person, for each session, oldest first. A session without a question has no entry.
import type { AskUserRequest, ExitPlanRequest, PermissionRequest } from "@velmora/shared/types/agent-session.ts";
import type { PrimitiveAtom, Setter } from "jotai";
import { isPlainRecord } from "./cells.ts";
import { removeMapKey, setMapKey, setMapList } from "./collections.ts";
import { isText, keptMapAtom } from "./kept-map.ts";
import { sessionMapAtom } from "./session-cells.ts";

export const pendingPermissionRequestsAtom = sessionMapAtom<PermissionRequest[]>("session");
export const pendingAskUserRequestsAtom = sessionMapAtom<AskUserRequest[]>("session");
export const pendingPlanApprovalsAtom = sessionMapAtom<ExitPlanRequest[]>("session");

export interface AskUserAnswer {
  /** The labels of the chosen options, in the order in which they were chosen. */
  selected: string[];
  customText: string;
  /** The field for a free answer is open. */
  showCustom: boolean;
}

/** An unfinished answer. It is kept while the person looks at another session. */
export interface AskUserDraft {
  /** The question shown. */
  activeTab: number;
  /** The highlighted option; -1 for none. The free answer follows the options. */
  focusedOptIdx: number;
  /** By the question's index. */
  answers: Record<number, AskUserAnswer>;
}

/** By request id. */
export const askUserDraftsAtom = keptMapAtom(
  "answers",
  (value): value is AskUserDraft => isPlainRecord(value) && isPlainRecord(value.answers),
);

/** What the person has written so far about changes to a plan. */
export interface PlanFeedback {
  text: string;
  /** The field for it is open. */
  isOpen: boolean;
}

/** By request id. */
export const planFeedbackAtom = keptMapAtom(
  "plan-feedback",
  (value): value is PlanFeedback => isPlainRecord(value) && isText(value.text),
);

type Request = { requestId: string };
type RequestCell<Item extends Request> = PrimitiveAtom<Map<string, Item[]>>;

/** The same request is asked once, however often it is reported. */
export function addRequest<Item extends Request>(
  set: Setter,
  cell: RequestCell<Item>,
  sessionId: string,
  request: Item,
): void {
  set(cell, (all) => {
    const waiting = all.get(sessionId) ?? [];
    const isKnown = waiting.some((known) => known.requestId === request.requestId);
    return isKnown ? all : setMapKey(all, sessionId, [...waiting, request]);
  });
}

/** A settled request goes, whichever session holds it, and with it what was half written about it. */
export function removeRequest<Item extends Request>(set: Setter, cell: RequestCell<Item>, requestId: string): void {
  set(cell, (all) => {
    for (const [sessionId, waiting] of all) {
      const left = waiting.filter((request) => request.requestId !== requestId);
      if (left.length < waiting.length) return setMapList(all, sessionId, left);
    }
    return all;
  });
  set(askUserDraftsAtom, (drafts) => removeMapKey(drafts, requestId));
  set(planFeedbackAtom, (feedbacks) => removeMapKey(feedbacks, requestId));
}
