import type { AskUserRequest } from "@velmora/shared/types/agent-session.ts";
import { expect, it } from "vitest";
import {
  buildAnswers,
  changeAnswer,
  chooseOption,
  createAskUserDraft,
  showQuestion,
  toggleCustomAnswer,
} from "./ask-user-draft.ts";

const options = ["A", "B", "C"].map((label) => ({ label }));
const request: AskUserRequest = {
  requestId: "r",
  sessionId: "s",
  questions: [{ question: "", options }, { question: "哪些？", multiSelect: true, options }, { question: "还有？" }],
};
const [one, several] = request.questions;

it("sends selected and written answers, and leaves out questions that weren't opened", () => {
  let draft = createAskUserDraft(request.questions);
  expect(buildAnswers(request, draft)).toEqual({ "0": "A" });
  draft = chooseOption(chooseOption(draft, one!, "B"), one!, "C");

  draft = showQuestion(draft, request.questions, 1);
  draft = chooseOption(draft, several!, "C");
  expect(buildAnswers(request, draft)).toEqual({ "0": "C", "哪些？": "C" });

  draft = changeAnswer(toggleCustomAnswer(draft), { customText: " 都要 " });
  expect(buildAnswers(request, draft)).toEqual({ "0": "C", "哪些？": "都要" });
  draft = changeAnswer(draft, { customText: "  " });
  expect(buildAnswers(request, showQuestion(draft, request.questions, 9))).toEqual({ "0": "C" });
});
