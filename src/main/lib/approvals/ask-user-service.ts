// The questions that an agent puts to the user in the middle of its work.
import { randomUUID } from "node:crypto";
import type { AskUserQuestion, AskUserRequest } from "@velmora/shared/types/agent-session.ts";
import type { AskUserService } from "../run/contracts.ts";
import { createPendingRequests } from "./pending-requests.ts";

const NO_QUESTION = "没有可以回答的问题：questions 至少要有一项，每项的 question 写清要问什么。";

export function createAskUserService(onUnanswered: (request: AskUserRequest) => void): AskUserService {
  const pending = createPendingRequests<AskUserRequest, Record<string, unknown>>(onUnanswered);
  return {
    handleAskUserQuestion(sessionId, input, signal, send) {
      const questions = readQuestions(input.questions);
      // Without a question nobody could answer, and the run would wait for ever.
      if (questions.length === 0) return Promise.resolve({ behavior: "deny", message: NO_QUESTION });
      const request = { requestId: randomUUID(), sessionId, questions };
      return pending.ask(request, input, signal, send);
    },
    respondToAskUser({ requestId, answers }) {
      const entry = pending.take(requestId);
      if (!entry) return null;
      entry.settle({ behavior: "allow", updatedInput: { ...entry.context, answers } });
      return entry.request.sessionId;
    },
    getPendingRequests: pending.getPendingRequests,
    clearSessionPending: pending.clearSessionPending,
  };
}

/** Reads the questions with care, since they come from a model and may contain anything. */
function readQuestions(value: unknown): AskUserQuestion[] {
  if (!Array.isArray(value)) return [];
  return value.filter(
    (item): item is AskUserQuestion => typeof item?.question === "string" && item.question.trim() !== "",
  );
}
