import type { BrowserState, BrowserTab } from "@velmora/shared/types/managed-browser.ts";
import { Plus, X } from "lucide-react";
import { useEffect, useRef } from "react";
import { classNames } from "../ui/class-names.ts";
import { IconButton } from "../ui/icon-button.tsx";
import { attempt } from "./attempt.ts";

interface BrowserTabStripProps {
  sessionId: string;
  state: BrowserState | undefined;
  isLocked: boolean;
  onClose(tabId: string): void;
}

export function BrowserTabStrip({ sessionId, state, isLocked, onClose }: BrowserTabStripProps) {
  return (
    <fieldset disabled={isLocked} className="flex min-w-0 shrink-0 items-center gap-1 border-line border-b px-2 pb-1.5">
      <div className="flex min-w-0 gap-1 overflow-x-auto [scrollbar-width:none]">
        {state?.tabs.map(({ tabId, ...tab }) => (
          <TabButton
            key={tabId}
            tab={tab}
            isActive={tabId === state.activeTabId}
            onSelect={() => attempt("切换标签", () => pageBridge.selectAgentBrowserTab({ sessionId, tabId }))}
            onClose={() => onClose(tabId)}
          />
        ))}
      </div>
      <IconButton
        label="新建浏览器标签"
        title="新建标签"
        icon={Plus}
        onClick={() => attempt("新建标签", () => pageBridge.createAgentBrowserTab({ sessionId }))}
      />
    </fieldset>
  );
}

interface TabButtonProps {
  tab: Omit<BrowserTab, "tabId">;
  isActive: boolean;
  onSelect(): void;
  onClose(): void;
}

const ORIGINS = {
  agent: { badge: "Agent", words: "（由 Agent 创建）" },
  popup: { badge: "Popup", words: "（由网页新窗口创建）" },
};

function TabButton({ tab: { title, openedByAgent, openedByPopup }, isActive, onSelect, onClose }: TabButtonProps) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isActive) box.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [isActive]);
  const text = title || "新建标签页";
  const origin = (openedByAgent && ORIGINS.agent) || (openedByPopup && ORIGINS.popup) || undefined;
  return (
    <div
      ref={box}
      className={classNames(
        "flex h-7 w-44 min-w-28 items-center rounded-md text-xs has-disabled:opacity-50",
        isActive ? "bg-hover text-ink" : "text-ink-soft hover:bg-hover/60",
      )}
    >
      <button
        type="button"
        aria-label={`切换到 ${text}${origin?.words ?? ""}`}
        aria-current={isActive}
        title={text}
        onClick={onSelect}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pl-2.5 -outline-offset-2"
      >
        <span className="truncate">{text}</span>
        {origin && <span className="shrink-0 rounded bg-accent/12 px-1 text-[10px] text-accent">{origin.badge}</span>}
      </button>
      <button
        type="button"
        aria-label={`关闭 ${title || "标签"}`}
        onClick={onClose}
        className="mx-1 grid size-5 shrink-0 place-items-center rounded text-ink-soft hover:bg-line hover:text-ink"
      >
        <X aria-hidden className="size-3" />
      </button>
    </div>
  );
}
