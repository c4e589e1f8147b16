import { atom, useAtomValue, useSetAtom, useStore } from "jotai";
import { type MouseEvent, type PointerEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import {
  buildSwitcherSections,
  moveToFrontLimited,
  pickSwitcherTarget,
  type SwitcherCandidate,
  type SwitcherSection,
} from "../../rules/session-switcher.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { sessionStatusMapAtom } from "../../state/runs.ts";
import { listedSessionsAtom, recentSessionIdsAtom, workspacesAtom } from "../../state/sessions.ts";
import { openTabAtom } from "../../state/tab-navigation.ts";
import { activeSessionIdAtom } from "../../state/tabs.ts";
import { classNames } from "../../ui/class-names.ts";
import { KeyCap } from "../../ui/key-cap.tsx";
import { StatusMark } from "../../ui/status-mark.tsx";
import { areShortcutsBlocked } from "../../window/shortcut-registry.ts";

const sectionsAtom = atom((get) =>
  buildSwitcherSections({
    sessions: get(listedSessionsAtom),
    workspaces: get(workspacesAtom),
    statuses: get(sessionStatusMapAtom),
    visitOrder: get(recentSessionIdsAtom),
    activeSessionId: get(activeSessionIdAtom),
  }),
);

/**
 * The list of sessions on Ctrl+Tab, starting with the most recent one. Releasing Ctrl opens the highlighted session.
 */
export function SessionSwitcher() {
  const store = useStore();
  /** The index of the highlighted row; null while the switcher is closed. */
  const [highlight, setHighlight] = useState<number | null>(null);
  const openTab = useSetAtom(openTabAtom);
  useVisitOrder();

  const listCandidates = () => store.get(sectionsAtom).flatMap((section) => section.candidates);
  const confirm = (index: number) => {
    const candidates = listCandidates();
    const chosen = candidates[index] ?? candidates.at(-1);
    setHighlight(null);
    if (chosen) openTab({ type: "agent", sessionId: chosen.id, title: chosen.title });
  };
  const step = (direction: 1 | -1) => {
    const ids = listCandidates().map((candidate) => candidate.id);
    const activeId = store.get(activeSessionIdAtom);
    if (!ids.some((id) => id !== activeId)) return;
    setHighlight((current) =>
      current === null
        ? pickSwitcherTarget(ids, activeId, store.get(recentSessionIdsAtom), direction)
        : (current + direction + ids.length) % ids.length,
    );
  };

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === "Escape" && highlight !== null) {
      event.preventDefault();
      event.stopPropagation();
      setHighlight(null);
    }
    if (event.key !== "Tab" || !event.ctrlKey || event.metaKey || event.altKey || areShortcutsBlocked()) return;
    event.preventDefault();
    event.stopPropagation();
    step(event.shiftKey ? -1 : 1);
  });
  const onKeyUp = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === "Control" && highlight !== null) confirm(highlight);
  });
  const onBlur = useEffectEvent(() => {
    if (highlight !== null) confirm(highlight);
  });
  useEffect(() => {
    const listeners = new AbortController();
    const { signal } = listeners;
    window.addEventListener("keydown", (event) => onKeyDown(event), { capture: true, signal });
    window.addEventListener("keyup", (event) => onKeyUp(event), { capture: true, signal });
    window.addEventListener("blur", () => onBlur(), { signal });
    return () => listeners.abort();
  }, []);

  if (highlight === null) return null;
  return <SwitcherPanel highlight={highlight} onHighlight={setHighlight} onConfirm={confirm} />;
}

function useVisitOrder(): void {
  const sessionId = useAtomValue(activeSessionIdAtom);
  const setOrder = useSetAtom(recentSessionIdsAtom);
  useEffect(() => setOrder((ids) => moveToFrontLimited(ids, sessionId ?? "")), [sessionId, setOrder]);
}

const ROW_HEIGHT = 36;
const NEAR_ROWS = 30;

interface SwitcherPanelProps {
  highlight: number;
  onHighlight: (index: number) => void;
  onConfirm: (index: number) => void;
}

function SwitcherPanel({ highlight, onHighlight, onConfirm }: SwitcherPanelProps) {
  const sections = useAtomValue(sectionsAtom);
  const hasPointerMoved = usePointerMoved();
  const list = useRef<HTMLDivElement>(null);
  const [topRow, setTopRow] = useState(0);
  const last = sections.reduce((count, section) => count + section.candidates.length, 0) - 1;
  const shown = Math.min(highlight, last);
  useEffect(() => {
    list.current?.querySelector(`[data-switcher-index="${shown}"]`)?.scrollIntoView({ block: "nearest" });
  }, [shown]);

  const indexAt = (event: MouseEvent) => {
    const row = (event.target as HTMLElement).closest<HTMLElement>("[data-switcher-index]");
    return row ? Number(row.dataset.switcherIndex) : null;
  };
  const onPointerOver = (event: PointerEvent) => {
    const index = indexAt(event);
    if (index !== null && hasPointerMoved()) onHighlight(index);
  };
  const onClick = (event: MouseEvent) => {
    const index = indexAt(event);
    if (index !== null) onConfirm(index);
  };

  const isNear = (index: number) => [shown, topRow].some((row) => Math.abs(index - row) < NEAR_ROWS);
  let offset = 0;
  return (
    <div className="no-drag fixed inset-0 z-[200] grid animate-appear place-items-center bg-shade">
      <div
        role="dialog"
        aria-label="切换工作"
        className="w-[clamp(420px,42vw,540px)] overflow-hidden rounded-xl border border-line bg-raised shadow-dialog"
      >
        <header className="flex h-11 items-center gap-1 border-line border-b px-4">
          <h2 className="flex-1 font-semibold">切换工作</h2>
          <KeyCap>Ctrl</KeyCap>
          <span className="text-ink-soft text-xs">+</span>
          <KeyCap>Tab</KeyCap>
          <span className="ml-1 text-ink-soft text-xs">循环</span>
        </header>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: keys are handled for the whole window */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: see above */}
        <div
          ref={list}
          className="max-h-[420px] divide-y divide-line overflow-y-auto"
          onScroll={(event) => setTopRow(Math.floor(event.currentTarget.scrollTop / ROW_HEIGHT))}
          onPointerMove={onPointerOver}
          onMouseDown={(event) => event.preventDefault()}
          onClick={onClick}
        >
          {sections.map((section) => {
            const first = offset;
            offset += section.candidates.length;
            return <Section key={section.id} section={section} first={first} highlight={shown} isNear={isNear} />;
          })}
        </div>
        <footer className="flex h-10 items-center gap-1.5 border-line border-t px-4 text-ink-soft text-xs">
          <span className="flex-1">松开 Ctrl 确认，也可以直接点击选择</span>
          <KeyCap>Esc</KeyCap>
          {uiCopy.closeSwitcher}
        </footer>
      </div>
    </div>
  );
}

/**
 * In pixels. The pointer has to move this far before it changes the highlight, because it may already be where the
 * switcher opens.
 */
const RESTING_DISTANCE = 5;

function usePointerMoved(): () => boolean {
  const start = useRef<{ x: number; y: number } | null>(null);
  const moved = useRef(false);
  useEffect(() => {
    const follow = ({ clientX: x, clientY: y }: globalThis.PointerEvent) => {
      start.current ??= { x, y };
      if (Math.hypot(x - start.current.x, y - start.current.y) > RESTING_DISTANCE) moved.current = true;
    };
    window.addEventListener("pointermove", follow, { capture: true });
    return () => window.removeEventListener("pointermove", follow, { capture: true });
  }, []);
  return () => moved.current;
}

interface SectionProps {
  section: SwitcherSection;
  /** The index of the section's first row. */
  first: number;
  highlight: number;
  /** Whether the row is near the highlighted one. Others are rendered empty, because there may be thousands. */
  isNear(index: number): boolean;
}

function Section({ section, first, highlight, isNear }: SectionProps) {
  return (
    <section className="p-2">
      <h3 className="flex items-baseline gap-2 px-2 pt-1 pb-1.5 text-xs">
        {section.title}
        <span className="text-ink-soft">{section.description}</span>
      </h3>
      {section.candidates.map((candidate, index) =>
        isNear(first + index) ? (
          <Row
            key={candidate.id}
            candidate={candidate}
            index={first + index}
            isHighlighted={first + index === highlight}
          />
        ) : (
          <div key={candidate.id} className="h-9" />
        ),
      )}
    </section>
  );
}

const STRIPES: Record<SwitcherCandidate["status"], string> = {
  idle: "",
  completed: "before:bg-done",
  failed: "before:bg-danger",
  blocked: "before:animate-breathe before:bg-waiting",
  running: "before:animate-breathe before:bg-running",
};

function Row({
  candidate,
  index,
  isHighlighted,
}: {
  candidate: SwitcherCandidate;
  index: number;
  isHighlighted: boolean;
}) {
  const { title, status, workspaceName, isDelegation } = candidate;
  return (
    <div
      data-switcher-index={index}
      aria-current={isHighlighted || undefined}
      className={classNames(
        "relative flex h-9 items-center gap-2 rounded-md pr-2 pl-3",
        "before:absolute before:inset-y-2 before:left-0.5 before:w-[3px] before:rounded-full",
        STRIPES[status],
        isHighlighted && "bg-hover",
      )}
    >
      <StatusMark status={status} />
      <span className="shrink-0 rounded bg-ink/6 px-1.5 text-[11px] text-ink-soft leading-[18px]">
        {isDelegation ? "子工作" : "工作"}
      </span>
      <span className="min-w-0 flex-1 truncate">{title}</span>
      {workspaceName && <span className="max-w-[110px] shrink-0 truncate text-ink-soft text-xs">{workspaceName}</span>}
    </div>
  );
}
