// The person's draft of an answer to the agent's questions: the current question, the selected options, and the answer
// that is sent.
import type { AskUserQuestion, AskUserRequest, AskUserResponse } from "@velmora/shared/types/agent-session.ts";
import type { AskUserAnswer, AskUserDraft } from "../../state/requests.ts";

const NO_ANSWER: AskUserAnswer = { selected: [], customText: "", showCustom: false };

export function createAskUserDraft(questions: AskUserQuestion[]): AskUserDraft {
  return showQuestion({ activeTab: 0, focusedOptIdx: -1, answers: {} }, questions, 0);
}

export function answerAt({ answers }: AskUserDraft, index: number): AskUserAnswer {
  return answers[index] ?? NO_ANSWER;
}

/**
 * When a question is shown for the first time, its first option is proposed, unless several may be selected: nobody would
 * notice one that was selected before they chose theirs. It becomes the answer when the person confirms it.
 */
export function showQuestion(draft: AskUserDraft, questions: AskUserQuestion[], wanted: number): AskUserDraft {
  const activeTab = Math.max(0, Math.min(wanted, questions.length - 1));
  const { options, multiSelect } = questions[activeTab] ?? {};
  const first = options?.[0]?.label;
  const answers =
    draft.answers[activeTab] || first === undefined || multiSelect
      ? draft.answers
      : { ...draft.answers, [activeTab]: { ...NO_ANSWER, selected: [first], isProposed: true } };
  return { activeTab, focusedOptIdx: -1, answers };
}

export function changeAnswer(draft: AskUserDraft, changes: Partial<AskUserAnswer>): AskUserDraft {
  const { activeTab, answers } = draft;
  const answer = { ...answerAt(draft, activeTab), isProposed: false, ...changes };
  return { ...draft, answers: { ...answers, [activeTab]: answer } };
}

export function chooseOption(draft: AskUserDraft, question: AskUserQuestion, label: string): AskUserDraft {
  const { selected } = answerAt(draft, draft.activeTab);
  const isChosen = selected.includes(label);
  const others = question.multiSelect ? selected.filter((other) => other !== label) : [];
  const next = question.multiSelect && isChosen ? others : [...others, label];
  return changeAnswer(draft, { selected: next, customText: "", showCustom: false });
}

/** The text is kept when the field is closed. */
export function toggleCustomAnswer(draft: AskUserDraft): AskUserDraft {
  const { showCustom } = answerAt(draft, draft.activeTab);
  return changeAnswer(draft, showCustom ? { showCustom: false } : { showCustom: true, selected: [] });
}

export function answerText({ selected, customText, showCustom }: AskUserAnswer): string {
  return (showCustom && customText.trim()) || selected.join(", ");
}

/** Whether the person has answered the question, and not only looked at it. */
export function isAnswered(draft: AskUserDraft, index: number): boolean {
  const answer = answerAt(draft, index);
  return !answer.isProposed && answerText(answer) !== "";
}

/** Questions without an answer are left out. Sending confirms what is proposed for the shown question. */
export function buildAnswers({ questions }: AskUserRequest, draft: AskUserDraft): AskUserResponse["answers"] {
  return Object.fromEntries(
    questions.flatMap(({ question }, index) => {
      const text = index === draft.activeTab || isAnswered(draft, index) ? answerText(answerAt(draft, index)) : "";
      return text ? [[question || String(index), text]] : [];
    }),
  );
}
