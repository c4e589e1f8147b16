// How an answer to the agent's questions grows: what is chosen, which question is shown, and what is sent in the end.
import type { AskUserQuestion, AskUserRequest, AskUserResponse } from "@velmora/shared/types/agent-session.ts";
import type { AskUserAnswer, AskUserDraft } from "../../state/requests.ts";

const NO_ANSWER: AskUserAnswer = { selected: [], customText: "", showCustom: false };

export function createAskUserDraft(questions: AskUserQuestion[]): AskUserDraft {
  return showQuestion({ activeTab: 0, focusedOptIdx: -1, answers: {} }, questions, 0);
}

export function answerAt({ answers }: AskUserDraft, index: number): AskUserAnswer {
  return answers[index] ?? NO_ANSWER;
}

/** A question that is shown for the first time begins with its first option. */
export function showQuestion(draft: AskUserDraft, questions: AskUserQuestion[], wanted: number): AskUserDraft {
  const activeTab = Math.max(0, Math.min(wanted, questions.length - 1));
  const first = questions[activeTab]?.options?.[0]?.label;
  const answers =
    draft.answers[activeTab] || first === undefined
      ? draft.answers
      : { ...draft.answers, [activeTab]: { ...NO_ANSWER, selected: [first] } };
  return { activeTab, focusedOptIdx: -1, answers };
}

export function changeAnswer(draft: AskUserDraft, changes: Partial<AskUserAnswer>): AskUserDraft {
  const { activeTab, answers } = draft;
  return { ...draft, answers: { ...answers, [activeTab]: { ...answerAt(draft, activeTab), ...changes } } };
}

export function chooseOption(draft: AskUserDraft, question: AskUserQuestion, label: string): AskUserDraft {
  const { selected } = answerAt(draft, draft.activeTab);
  const isChosen = selected.includes(label);
  const others = question.multiSelect ? selected.filter((other) => other !== label) : [];
  const next = question.multiSelect && isChosen ? others : [...others, label];
  return changeAnswer(draft, { selected: next, customText: "", showCustom: false });
}

/** What was typed stays when the field is closed, and is there again when it opens. */
export function toggleCustomAnswer(draft: AskUserDraft): AskUserDraft {
  const { showCustom } = answerAt(draft, draft.activeTab);
  return changeAnswer(draft, showCustom ? { showCustom: false } : { showCustom: true, selected: [] });
}

export function answerText({ selected, customText, showCustom }: AskUserAnswer): string {
  return (showCustom && customText.trim()) || selected.join(", ");
}

/** A question without an answer is left out. */
export function buildAnswers({ questions }: AskUserRequest, draft: AskUserDraft): AskUserResponse["answers"] {
  return Object.fromEntries(
    questions.flatMap(({ question }, index) => {
      const text = answerText(answerAt(draft, index));
      return text ? [[question || String(index), text]] : [];
    }),
  );
}
