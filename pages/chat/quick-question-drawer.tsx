// The drawer next to a session, with a chat for side questions.
import { NEW_CHAT_TITLES } from "@velmora/shared/config/session-titles.ts";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { ChevronDown, X } from "lucide-react";
import { lazy, Suspense, useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { DRAWER_WIDTH } from "../rules/frame-layout.ts";
import { uiCopy } from "../rules/ui-copy.ts";
import { areConversationsLoadedAtom } from "../state/chat.ts";
import { setMapKey } from "../state/collections.ts";
import { sideDrawerAtom } from "../state/navigation.ts";
import { Button } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from "../ui/dropdown-menu.tsx";
import { useFocusBack } from "../ui/focus-return.ts";
import { TabErrorBoundary } from "../ui/tab-error-boundary.tsx";
import { chosenSideQuestionAtom, promptSidebarOpenAtom, sideQuestionsAtom } from "./cells.ts";
import { createSideConversationAtom } from "./side-question.ts";

const ChatConversationView = lazy(async () => ({ default: (await import("./chat-view.tsx")).ChatConversationView }));

const HEADING = "随手问答";
const LABEL = `${HEADING}抽屉`;
const NOTICE = "flex flex-1 flex-col items-center justify-center gap-4 px-8 text-center text-ink-soft text-sm";

export function QuickQuestionDrawer({ sessionId }: { sessionId: string | null }) {
  const [drawer, setDrawer] = useAtom(sideDrawerAtom);
  const [arePromptsOpen, setPromptsOpen] = useAtom(promptSidebarOpenAtom);
  useEffect(() => {
    if (!drawer) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (!isFreeEscape(event)) return;
      // The prompts cover the chat, so the first Escape always closes them, wherever the focus is.
      if (arePromptsOpen) setPromptsOpen(false);
      else setDrawer(null);
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [drawer, setDrawer, arePromptsOpen, setPromptsOpen]);
  useFocusBack(drawer !== null);
  if (!drawer) return null;
  return (
    // A click anywhere in the drawer moves the focus to it, so that the next keys go to the chat and not to the
    // session.
    <div
      role="dialog"
      aria-modal={false}
      aria-label={LABEL}
      tabIndex={-1}
      style={{ width: DRAWER_WIDTH }}
      className={classNames(
        `personal-drawer personal-drawer-${drawer} flex max-w-[55%] shrink-0 animate-appear flex-col border-line border-l`,
        "bg-page outline-none",
        // If the window is too narrow for the session, the pane on its side and the drawer, the drawer covers the pane.
        "max-[1120px]:group-has-data-[split=true]/main:absolute max-[1120px]:group-has-data-[split=true]/main:inset-y-0",
        "max-[1120px]:group-has-data-[split=true]/main:right-0 max-[1120px]:group-has-data-[split=true]/main:z-40",
      )}
    >
      <header className="flex h-12 shrink-0 items-center justify-between border-line border-b pr-3 pl-4">
        <h2 className="font-medium text-sm">{HEADING}</h2>
        {sessionId && <OtherQuestions sessionId={sessionId} />}
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={uiCopy.closeQuickQuestion + LABEL}
          onClick={() => setDrawer(null)}
        >
          <X />
        </Button>
      </header>
      {sessionId ? (
        <SideQuestions sessionId={sessionId} />
      ) : (
        <p className={NOTICE}>先打开一项工作，再查看{HEADING}。</p>
      )}
    </div>
  );
}

/**
 * Whether the key is an Escape that nothing else has handled. The chat's editor prevents the default of every Escape,
 * but does nothing with it.
 */
function isFreeEscape({ key, isComposing, defaultPrevented, target }: KeyboardEvent): boolean {
  if (key !== "Escape" || isComposing) return false;
  if (!(target instanceof Element)) return !defaultPrevented;
  if (target.matches("[data-input-mode=chat] [contenteditable]")) return true;
  return !defaultPrevented && !target.matches(":is(input, textarea):not(.personal-drawer *)");
}

function useSideQuestions(sessionId: string) {
  const questions = useAtomValue(sideQuestionsAtom).get(sessionId) ?? [];
  const chosen = useAtomValue(chosenSideQuestionAtom).get(sessionId);
  return { questions, shown: (questions.find(({ id }) => id === chosen) ?? questions[0])?.id };
}

/** The menu with the session's other chats. Each question about a selected text starts its own chat. */
function OtherQuestions({ sessionId }: { sessionId: string }) {
  const { questions, shown } = useSideQuestions(sessionId);
  const setChosen = useSetAtom(chosenSideQuestionAtom);
  if (questions.length < 2) return null;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" className="mr-auto ml-1 px-2 text-ink-soft">
          共 {questions.length} 处
          <ChevronDown />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="max-w-80">
        <DropdownMenuRadioGroup
          value={shown}
          onValueChange={(id) => setChosen((chosen) => setMapKey(chosen, sessionId, id))}
        >
          {questions.map(({ id, title }) => (
            <DropdownMenuRadioItem key={id} value={id}>
              <span className="truncate">{title}</span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function SideQuestions({ sessionId }: { sessionId: string }) {
  const { shown: conversationId } = useSideQuestions(sessionId);
  const areChatsKnown = useAtomValue(areConversationsLoadedAtom);
  if (!conversationId) return areChatsKnown && <NewSideQuestion sessionId={sessionId} />;
  return (
    <div className="min-h-0 flex-1">
      <TabErrorBoundary key={conversationId}>
        <Suspense>
          <ChatConversationView conversationId={conversationId} />
        </Suspense>
      </TabErrorBoundary>
    </div>
  );
}

function NewSideQuestion({ sessionId }: { sessionId: string }) {
  const create = useSetAtom(createSideConversationAtom);
  const [isStarting, setIsStarting] = useState(false);
  const startButton = useRef<HTMLButtonElement>(null);
  // Gets the focus like the input of an open chat. Otherwise the button could only be reached with Tab after the whole
  // conversation.
  useEffect(() => startButton.current?.focus(), []);
  const start = () => {
    setIsStarting(true);
    create(sessionId, NEW_CHAT_TITLES.besideSession)
      .catch((error) => toast.error(`问答没能打开：${getIpcErrorMessage(error, "请稍后再试")}`))
      .finally(() => setIsStarting(false));
  };
  return (
    <div className={NOTICE}>
      <p>另开一处问答，讨论想法。要核对资料，请把文件加进来。</p>
      <Button ref={startButton} variant="outline" disabled={isStarting} onClick={start}>
        开始旁边的问答
      </Button>
    </div>
  );
}
