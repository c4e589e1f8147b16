import type { AskUserRequest } from "@velmora/shared/types/agent-session.ts";
import { expect, it } from "vitest";
import {
  buildAnswers,
  changeAnswer,
  chooseOption,
  createAskUserDraft,
  isAnswered,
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

it("doesn't take a question that was only looked at for answered", () => {
  const [one, several] = [
    { question: "一", options },
    { question: "二", options },
  ];
  const asked = { ...request, questions: [one, several] };
  const looked = showQuestion(createAskUserDraft(asked.questions), asked.questions, 1);
  expect([isAnswered(looked, 0), buildAnswers(asked, looked)]).toEqual([false, { 二: "A" }]);
  const confirmed = showQuestion(changeAnswer(createAskUserDraft(asked.questions), {}), asked.questions, 1);
  expect([isAnswered(confirmed, 0), buildAnswers(asked, confirmed)]).toEqual([true, { 一: "A", 二: "A" }]);
});
