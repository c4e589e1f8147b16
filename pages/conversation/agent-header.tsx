// The header of a session: its title, and the specialist if one is at work.

import { useAtomValue, useStore } from "jotai";
import { Pencil, Workflow } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { ShowBrowserButton } from "../browser/show-browser-button.tsx";
import { SideQuestionButton } from "../chat/side-question-button.tsx";
import { mainViewAtom } from "../state/navigation.ts";
import { sessionsByIdAtom } from "../state/sessions.ts";
import { Button } from "../ui/button.tsx";
import { IconButton } from "../ui/icon-button.tsx";
import { TitleField } from "../ui/title-field.tsx";
import { Tooltip } from "../ui/tooltip.tsx";
import { returnFocusToComposer } from "./composer/composer-input.ts";

interface AgentHeaderProps {
  sessionId: string;
  /** The button that shows or hides the rail. The component around this view provides it. */
  railToggle: ReactNode;
  /** Shown at the right end. */
  children: ReactNode;
}

export function AgentHeader({ sessionId, railToggle, children }: AgentHeaderProps) {
  const store = useStore();
  const record = useAtomValue(sessionsByIdAtom).get(sessionId);
  const [isEditing, setIsEditing] = useState(false);
  useEffect(() => {
    if (!isEditing) return;
    // A click elsewhere ends the editing too. What was clicked gets the focus just after this.
    return () => void requestAnimationFrame(() => returnFocusToComposer());
  }, [isEditing]);
  if (!record) return null;
  const { title, specialistSnapshot: specialist } = record;
  return (
    <header className="group/header @container drag-region flex h-12 shrink-0 items-center gap-2 px-8">
      {specialist && (
        <Tooltip content="这段对话使用该专员的工作说明、技能和专属连接">
          <span className="no-drag flex h-7 shrink-0 items-center gap-1.5 rounded-full border border-line bg-raised px-2.5 text-xs">
            <span aria-hidden>{specialist.avatar}</span>
            {specialist.name}
          </span>
        </Tooltip>
      )}
      {isEditing ? (
        <TitleField
          label="工作标题"
          title={title}
          save={(wanted) => pageBridge.updateAgentSessionTitle(sessionId, wanted)}
          onEnd={() => setIsEditing(false)}
        />
      ) : (
        <>
          <h1 className="min-w-0 truncate text-ink-soft text-sm">{title}</h1>
          <IconButton
            label="编辑标题"
            icon={Pencil}
            onClick={() => setIsEditing(true)}
            className="opacity-0 focus-visible:opacity-100 group-hover/header:opacity-100"
          />
        </>
      )}
      <span className="ml-auto shrink-0">{children}</span>
      <nav
        aria-label="目录与问答"
        className="-mr-3 flex shrink-0 items-center @max-lg:[&>button]:gap-0 @max-lg:[&>button]:px-2 @max-lg:[&>button]:text-[0px]"
      >
        <Button variant="ghost" size="sm" aria-label="打开工作流" onClick={() => store.set(mainViewAtom, "workflows")}>
          <Workflow />
          工作流
        </Button>
        <ShowBrowserButton sessionId={sessionId} />
        {railToggle}
        <SideQuestionButton />
      </nav>
    </header>
  );
}
