// The requests of agents to the person, by session, oldest first. Sessions without a request have no entry.
import type { AskUserRequest, ExitPlanRequest, PermissionRequest } from "@velmora/shared/types/agent-session.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { PrimitiveAtom, Setter } from "jotai";
import { removeMapKey, setMapKey, setMapList } from "./collections.ts";
import { isText, keptMapAtom } from "./kept-map.ts";
import { sessionMapAtom, sessionSetAtom } from "./session-cells.ts";

export const pendingPermissionRequestsAtom = sessionMapAtom<PermissionRequest[]>("session");
export const pendingAskUserRequestsAtom = sessionMapAtom<AskUserRequest[]>("session");
export const pendingPlanApprovalsAtom = sessionMapAtom<ExitPlanRequest[]>("session");
/** Sessions whose agent waits until the person has read the notice about the browser's risks. */
export const browserNoticeSessionsAtom = sessionSetAtom("session");

export interface AskUserAnswer {
  /** The labels of the selected options, in the order in which they were selected. */
  selected: string[];
  customText: string;
  /** Whether the field for a free answer is open. */
  showCustom: boolean;
  /** Whether `selected` is only a proposal of the program. */
  isProposed?: boolean;
}

/** An unfinished answer. It is kept while another session is open. */
export interface AskUserDraft {
  /** The index of the visible question. */
  activeTab: number;
  /** The index of the highlighted option, or -1. The free answer comes after the options. */
  focusedOptIdx: number;
  /** By the index of the question. */
  answers: Record<number, AskUserAnswer>;
}

/** By request id. */
export const askUserDraftsAtom = keptMapAtom(
  "answers",
  (value): value is AskUserDraft => isRecord(value) && isRecord(value.answers),
);

/** The person's unfinished comments on a plan. */
export interface PlanFeedback {
  text: string;
  /** Whether the field for comments is open. */
  isOpen: boolean;
}

/** By request id. */
export const planFeedbackAtom = keptMapAtom(
  "plan-feedback",
  (value): value is PlanFeedback => isRecord(value) && isText(value.text),
);

type Request = { requestId: string };
type RequestCell<Item extends Request> = PrimitiveAtom<Map<string, Item[]>>;

/** Adds the request if it isn't in the list yet, because it may be reported several times. */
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

/** Removes an answered request from its session, together with the unfinished answer. */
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
