// Shows the agent's questions one at a time. Incomplete answers are kept when the card is closed.
import { useAtom, useAtomValue } from "jotai";
import { Check, MessageCircleQuestion } from "lucide-react";
import { useEffect, useRef } from "react";
import { joinWords } from "../../rules/join-words.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { setMapKey } from "../../state/collections.ts";
import { type AskUserDraft, askUserDraftsAtom, pendingAskUserRequestsAtom } from "../../state/requests.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import {
  answerAt,
  answerText,
  buildAnswers,
  changeAnswer,
  createAskUserDraft,
  isAnswered,
  showQuestion,
} from "./ask-user-draft.ts";
import { AskUserQuestionCard } from "./ask-user-question.tsx";
import { type CardKeys, useCardKeys } from "./card-keys.ts";
import { RequestCard } from "./request-card.tsx";
import { useResponse } from "./use-response.ts";

interface AskUserBannerProps {
  sessionId: string;
  agentName?: string;
  /** The card is part of a message in the conversation. It then doesn't react to keys. */
  embedded?: boolean;
}

/** In a low window, the card leaves enough space to read what the agent has written before its question. */
const HEIGHT = "max-h-[min(34rem,62vh,max(20rem,100vh-24rem))]";

/** The delay before the next question, so that the person sees what was selected. */
const ADVANCE_MS = 150;

export function AskUserBanner({ sessionId, agentName = "Velmora Agent", embedded = false }: AskUserBannerProps) {
  const [request, ...others] = useAtomValue(pendingAskUserRequestsAtom).get(sessionId) ?? [];
  const { requestId = "", questions = [] } = request ?? {};
  const [draft, setDraft] = useDraft(requestId, () => createAskUserDraft(questions));
  const { isSubmitting, respond, stop } = useResponse({
    sessionId,
    cell: pendingAskUserRequestsAtom,
    logLabel: "[AskUserBanner] 响应失败:",
  });
  const advance = useAdvance(requestId);
  const keys = useRef<CardKeys>(null);
  const place = { requestId, isEmbedded: embedded };
  const hasKeys = useCardKeys(sessionId, "question", place, (key) => keys.current?.(key) ?? false);

  const index = Math.max(0, Math.min(draft.activeTab, questions.length - 1));
  const question = questions[index];
  if (!request || !question) return null;
  const isLast = index === questions.length - 1;
  const canSubmit = Object.keys(buildAnswers(request, draft)).length > 0;
  const next = isLast ? "确认" : "下一个";
  const goTo = (wanted: number) => {
    advance.cancel();
    setDraft((present) => showQuestion(present, questions, wanted));
  };
  const confirm = () => {
    setDraft((present) => changeAnswer(present, {}));
    goTo(index + 1);
  };
  const submit = () => {
    if (canSubmit) {
      void respond(requestId, () => pageBridge.respondAskUser({ requestId, answers: buildAnswers(request, draft) }));
    }
  };
  return (
    <RequestCard
      step={hasKeys ? `${requestId} ${index}` : undefined}
      icon={<MessageCircleQuestion className="text-accent" />}
      title={joinWords(agentName, "需要你的输入")}
      waiting={others.length}
      closeLabel={uiCopy.closeQuestion}
      onClose={() => void stop()}
      className={HEIGHT}
      enter={isLast && !canSubmit ? undefined : answerText(answerAt(draft, index)) || next}
      hint={
        embedded ? "选择答案后点击回复并继续" : `${question.multiSelect ? "按数字勾选" : "↑↓ 选择"} · Enter ${next}`
      }
      actions={
        isLast && (
          <Button size="sm" disabled={!canSubmit} aria-disabled={isSubmitting} onClick={submit}>
            {embedded ? "回复并继续" : "确认"}
          </Button>
        )
      }
    >
      {questions.length > 1 && (
        <div className="mb-3 flex flex-wrap gap-1">
          {questions.map(({ header, multiSelect }, at) => {
            return (
              <button
                // biome-ignore lint/suspicious/noArrayIndexKey: the questions of a request don't change
                key={at}
                type="button"
                aria-pressed={at === index}
                onClick={() => goTo(at)}
                className={classNames(
                  "flex h-7 items-center gap-1 rounded-md px-2 text-ink-soft text-xs hover:bg-hover",
                  at === index && "bg-hover text-ink",
                )}
              >
                {isAnswered(draft, at) && <Check aria-label="已回答" className="size-3 text-done" />}
                {`${at + 1}-${multiSelect ? "多选" : "单选"}：${header || `问题 ${at + 1}`}`}
              </button>
            );
          })}
        </div>
      )}
      <AskUserQuestionCard
        key={`${requestId} ${index}`}
        ref={keys}
        request={request}
        draft={draft}
        onChange={setDraft}
        onClickChoice={() => !isLast && !question.multiSelect && advance.start(() => goTo(index + 1))}
        onEnter={isLast ? submit : confirm}
      />
    </RequestCard>
  );
}

function useDraft(requestId: string, create: () => AskUserDraft) {
  const [drafts, setDrafts] = useAtom(askUserDraftsAtom);
  const draft = drafts.get(requestId) ?? create();
  const setDraft = (change: (present: AskUserDraft) => AskUserDraft) =>
    setDrafts((all) => setMapKey(all, requestId, change(all.get(requestId) ?? draft)));
  return [draft, setDraft] as const;
}

/** Goes to the next question shortly after a click, unless something else happens first. */
function useAdvance(requestId: string) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const cancel = () => clearTimeout(timer.current);
  // biome-ignore lint/correctness/useExhaustiveDependencies: cancels the timer when the request changes
  useEffect(() => cancel, [requestId]);
  const start = (step: () => void) => {
    cancel();
    timer.current = setTimeout(step, ADVANCE_MS);
  };
  return { start, cancel };
}
