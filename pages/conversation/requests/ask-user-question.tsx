// A question with its options and a field for another answer. The arrow keys move between the options, Space or an option's
// number selects it, and Enter confirms the focused one.
import type { AskUserRequest } from "@velmora/shared/types/agent-session.ts";
import { Check } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, type ReactNode, type Ref, useImperativeHandle, useRef } from "react";
import { PlainMarkdown } from "../../rendering/markdown/plain-markdown.tsx";
import type { AskUserDraft } from "../../state/requests.ts";
import { classNames } from "../../ui/class-names.ts";
import { TextArea } from "../../ui/text-field.tsx";
import { useDictatedText } from "../composer/dictated-text.ts";
import { answerAt, changeAnswer, chooseOption, toggleCustomAnswer } from "./ask-user-draft.ts";
import { type CardKeys, LEAVES_ENTER } from "./card-keys.ts";
import { useCaretAtEnd } from "./caret-at-end.ts";

interface AskUserQuestionCardProps {
  /** Handles the keys for the card. */
  ref: Ref<CardKeys>;
  request: AskUserRequest;
  draft: AskUserDraft;
  onChange(change: (draft: AskUserDraft) => AskUserDraft): void;
  /** Called when an option was selected with the mouse. */
  onClickChoice(): void;
  /** Goes to the next question, or sends the answers if this is the last one. */
  onEnter(): void;
}

/** If a question has this header, its text is a whole plan. */
const PLAN_HEADER = "任务计划";

export function AskUserQuestionCard(props: AskUserQuestionCardProps) {
  const { ref, request, draft, onChange, onClickChoice, onEnter } = props;
  const question = request.questions[draft.activeTab]!;
  const { question: text, header, multiSelect, options = [] } = question;
  const { selected, customText, showCustom, isProposed = false } = answerAt(draft, draft.activeTab);
  const list = useRef<HTMLDivElement>(null);

  const choose = (label: string) => onChange((present) => chooseOption(present, question, label));
  const highlight = (index: number) => onChange((present) => ({ ...present, focusedOptIdx: index }));
  const goTo = (index: number) => {
    list.current?.querySelectorAll("button")[index]?.focus();
    highlight(index);
  };
  const move = (steps: number) => {
    const count = options.length + 1;
    // The first key already leads away from the option that was selected in advance.
    const start =
      draft.focusedOptIdx < 0 ? options.findIndex(({ label }) => selected.includes(label)) : draft.focusedOptIdx;
    const from = start < 0 && steps < 0 ? 0 : start;
    const index = (from + steps + count) % count;
    goTo(index);
    // If several answers are allowed, the arrow keys only move and don't select.
    if (multiSelect) return;
    if (index < options.length) choose(options[index]!.label);
    else if (!showCustom) onChange(toggleCustomAnswer);
  };
  // An option can be focused with Tab without being selected. Enter selects the focused option instead of confirming
  // the one that was selected before.
  const enter = () => {
    const ringed = multiSelect ? undefined : options[draft.focusedOptIdx];
    if (ringed && !selected.includes(ringed.label)) choose(ringed.label);
    else if (!multiSelect && draft.focusedOptIdx === options.length && !showCustom) onChange(toggleCustomAnswer);
    else onEnter();
  };
  useImperativeHandle(ref, () => (key) => {
    const steps: Record<string, () => void> = { ArrowDown: () => move(1), ArrowUp: () => move(-1), Enter: enter };
    const index = Number(key) - 1;
    if (index in options || index === options.length) {
      goTo(index);
      if (options[index]) choose(options[index].label);
      else if (!showCustom) onChange(toggleCustomAnswer);
      return true;
    }
    steps[key]?.();
    return key in steps;
  });

  const previewed =
    options[draft.focusedOptIdx] ?? options.find((option) => selected.includes(option.label)) ?? undefined;
  const kind = multiSelect ? "多选" : "单选";
  return (
    <>
      {request.questions.length === 1 && (
        <p className="mb-1.5 text-ink-soft text-xs">{`1-${kind}${header ? `：${header}` : ""}`}</p>
      )}
      {header === PLAN_HEADER ? (
        <div className="reading-text mb-3 max-h-60 overflow-y-auto whitespace-pre-wrap rounded-lg border border-line bg-page px-3 py-2">
          {text}
        </div>
      ) : (
        <p className="mb-3 select-text whitespace-pre-wrap text-base leading-6">{text}</p>
      )}
      <div ref={list} className="flex flex-col gap-1">
        {options.map(({ label, description }, index) => (
          <Choice
            key={label}
            number={index + 1}
            isChosen={selected.includes(label)}
            isProposed={isProposed && selected.includes(label)}
            isHighlighted={draft.focusedOptIdx === index}
            onFocus={() => highlight(index)}
            onClick={({ detail }) => {
              choose(label);
              if (detail > 0) onClickChoice();
            }}
          >
            <span>{label}</span>
            {description && <span className="block text-ink-soft text-xs">{description}</span>}
          </Choice>
        ))}
        <Choice
          number={options.length + 1}
          isChosen={showCustom}
          isHighlighted={draft.focusedOptIdx === options.length}
          onFocus={() => highlight(options.length)}
          onClick={() => onChange(toggleCustomAnswer)}
        >
          其他...
        </Choice>
      </div>
      {showCustom && (
        <CustomAnswer
          value={customText}
          onChange={(value) => onChange((present) => changeAnswer(present, { customText: value }))}
          onEnter={onEnter}
          onLeave={move}
        />
      )}
      {previewed?.preview && (
        <div className="mt-3 rounded-lg border border-line bg-page px-3 py-2">
          <PlainMarkdown text={previewed.preview} />
        </div>
      )}
    </>
  );
}

interface ChoiceProps {
  number: number;
  isChosen: boolean;
  /** Nobody has confirmed it yet. */
  isProposed?: boolean;
  isHighlighted: boolean;
  onFocus(): void;
  onClick(event: MouseEvent): void;
  children: ReactNode;
}

function Choice({ number, isChosen, isProposed, isHighlighted, onFocus, onClick, children }: ChoiceProps) {
  const isTicked = isChosen && !isProposed;
  return (
    <button
      type="button"
      {...LEAVES_ENTER}
      aria-pressed={isTicked}
      onFocus={onFocus}
      onClick={onClick}
      className={classNames(
        "flex items-center gap-2.5 rounded-lg border border-line px-3 py-2 text-left text-sm hover:bg-hover",
        isTicked && "bg-accent/8",
        isChosen && "border-accent",
        isHighlighted && "outline-2 outline-accent outline-offset-1",
      )}
    >
      <span
        aria-hidden
        className={classNames(
          "grid size-5 shrink-0 place-items-center rounded-full bg-ink-soft/12 text-ink-soft text-xs tabular-nums",
          isTicked && "bg-accent text-on-accent",
        )}
      >
        {isTicked ? <Check className="size-3" strokeWidth={3} /> : number}
      </span>
      <span className="min-w-0">{children}</span>
    </button>
  );
}

interface CustomAnswerProps {
  value: string;
  onChange(value: string): void;
  onEnter(): void;
  /** Called for an arrow key in the empty field, to move to another option. */
  onLeave(steps: number): void;
}

function CustomAnswer({ value, onChange, onEnter, onLeave }: CustomAnswerProps) {
  const field = useCaretAtEnd();
  const takeDictation = useDictatedText(true, (text) => {
    const { selectionStart = value.length, selectionEnd = value.length } = field.current ?? {};
    onChange(value.slice(0, selectionStart) + text + value.slice(selectionEnd));
    const caret = selectionStart + text.length;
    requestAnimationFrame(() => {
      field.current?.focus();
      field.current?.setSelectionRange(caret, caret);
    });
  });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const steps = value === "" ? { ArrowDown: 1, ArrowUp: -1 }[event.key] : undefined;
    if (steps) onLeave(steps);
    else if (event.key === "Enter" && !event.shiftKey) onEnter();
    else return;
    event.preventDefault();
  };
  return (
    <TextArea
      ref={field}
      autoFocus
      rows={1}
      aria-label="自定义答案"
      placeholder="输入自定义答案..."
      value={value}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={onKeyDown}
      onFocus={takeDictation}
      className="field-sizing-content mt-2 max-h-40 min-h-9 resize-none"
    />
  );
}
