import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { Bot, Info } from "lucide-react";
import { lazy, type PointerEvent, type ReactNode, Suspense, useEffect, useLayoutEffect, useState } from "react";
import { createPortal } from "react-dom";
import { getModelProvider } from "../../rules/model-channels.ts";
import {
  buildAgentMiniMapItems,
  getOutlinePreviewHeight,
  OUTLINE_ITEMS,
  OUTLINE_WIDTH,
  placeOutlinePreview,
  type SessionOutlineItem,
} from "../../rules/session-outline.ts";
import { setMapKey } from "../../state/collections.ts";
import { sessionMiniMapCacheAtom } from "../../state/messages.ts";
import { modelChannelsAtom } from "../../state/models.ts";
import { sessionHoverPreviewAtom } from "../../state/preferences.ts";
import { sessionsByIdAtom, userProfileAtom } from "../../state/sessions.ts";
import { classNames } from "../../ui/class-names.ts";
import { ModelLogo } from "../../ui/model-logo.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { UserAvatar } from "../../ui/user-avatar.tsx";
import { useHoverIntent } from "./use-hover-intent.ts";

/** Loaded with the first preview, so that it doesn't slow down the start. */
const CompactMarkdown = lazy(() => import("../../ui/compact-markdown.tsx"));

/**
 * Shows a summary of a session's conversation while the pointer is on its row. One panel is used for the whole list. It
 * finds the row by `data-session-id`.
 */
export function SessionHoverPreview({ children }: { children: ReactNode }) {
  const isEnabled = useAtomValue(sessionHoverPreviewAtom);
  const hover = useHoverIntent();
  const [row, setRow] = useState<HTMLElement | null>(null);
  const session = useAtomValue(sessionsByIdAtom).get(row?.dataset.sessionId ?? "");

  const close = () => {
    hover.closeNow();
    setRow(null);
  };
  const leave = () => (hover.isOpen ? hover.leave() : close());
  const follow = (event: PointerEvent) => {
    const next = (event.target as HTMLElement).closest<HTMLElement>("[data-session-id]");
    if (!next) return leave();
    if (next !== row) {
      setRow(next);
      hover.restOnRow();
    } else if (hover.isOpen) hover.stay();
  };
  return (
    <>
      <div
        className="contents"
        onPointerOver={isEnabled ? follow : undefined}
        onPointerLeave={leave}
        onClickCapture={close}
        onContextMenuCapture={close}
      >
        {children}
      </div>
      {isEnabled && hover.isOpen && row && session && (
        <OutlinePanel
          key={session.id}
          session={session}
          row={row}
          isLeaving={hover.isLeaving}
          onEnter={hover.stay}
          onLeave={hover.leave}
        />
      )}
    </>
  );
}

interface OutlinePanelProps {
  session: AgentSessionMeta;
  row: HTMLElement;
  isLeaving: boolean;
  onEnter: () => void;
  onLeave: () => void;
}

function OutlinePanel({ session, row, isLeaving, onEnter, onLeave }: OutlinePanelProps) {
  const { items, hasFailed } = useOutline(session.id);
  const isLoading = !items && !hasFailed;
  const itemCount = items?.length ?? 0;
  const place = usePanelPlace(row, getOutlinePreviewHeight({ loading: isLoading, error: hasFailed, itemCount }));
  if (!place) return null;
  return createPortal(
    <div
      onPointerEnter={onEnter}
      onPointerLeave={onLeave}
      style={{ ...place, width: OUTLINE_WIDTH }}
      className={classNames(
        "no-drag fixed z-50 flex flex-col overflow-hidden rounded-lg border border-line bg-raised shadow-menu",
        "transition-[top,height] duration-150",
        isLeaving ? "animate-vanish" : "animate-appear",
      )}
    >
      <header className="flex h-11 shrink-0 items-center gap-2 border-line border-b px-3">
        <b className="min-w-0 flex-1 truncate font-medium">{session.title}</b>
        <span className="text-ink-soft text-xs">{isLoading ? "加载中" : `${itemCount} 条`}</span>
      </header>
      {isLoading && <LoadingOutline />}
      {!isLoading && itemCount === 0 && (
        <p className="m-auto text-ink-soft">{hasFailed ? "无法加载工作内容" : "暂无可预览内容"}</p>
      )}
      {itemCount > 0 && (
        <ol className="flex-1 overflow-y-auto p-1.5">
          {items!.slice(-OUTLINE_ITEMS).map((item) => (
            <OutlineRow key={item.id} item={item} />
          ))}
        </ol>
      )}
    </div>,
    document.body,
  );
}

/** Loads the outline once. After a failure, it is tried again the next time. */
function useOutline(sessionId: string) {
  const store = useStore();
  const items = useAtomValue(sessionMiniMapCacheAtom).get(sessionId);
  const setCache = useSetAtom(sessionMiniMapCacheAtom);
  const [hasFailed, setFailed] = useState(false);
  const isKnown = items !== undefined;
  useEffect(() => {
    if (isKnown) return;
    let isWanted = true;
    pageBridge.getAgentSessionSDKMessages(sessionId).then(
      (messages) => {
        const outline = buildAgentMiniMapItems(messages, store.get(userProfileAtom).avatar);
        if (isWanted) setCache((cache) => setMapKey(cache, sessionId, outline));
      },
      (error) => {
        console.error("[会话迷你地图] 加载失败:", error);
        if (isWanted) setFailed(true);
      },
    );
    return () => {
      isWanted = false;
    };
  }, [isKnown, sessionId, store, setCache]);
  return { items, hasFailed };
}

function usePanelPlace(row: HTMLElement, wantedHeight: number) {
  const [place, setPlace] = useState<ReturnType<typeof placeOutlinePreview> | null>(null);
  useLayoutEffect(() => {
    const update = () => {
      const size = { width: window.innerWidth, height: window.innerHeight };
      setPlace(placeOutlinePreview(row.getBoundingClientRect(), wantedHeight, size));
    };
    update();
    window.addEventListener("resize", update);
    window.addEventListener("scroll", update, { capture: true });
    return () => {
      window.removeEventListener("resize", update);
      window.removeEventListener("scroll", update, { capture: true });
    };
  }, [row, wantedHeight]);
  return place;
}

const PLACEHOLDER_LINES = ["w-4/5", "w-3/5", "w-11/12", "w-2/3", "w-5/6", "w-1/2"];

function LoadingOutline() {
  return (
    <div role="status" className="flex flex-col gap-3 p-3">
      <p className="flex items-center gap-2 text-ink-soft text-xs">
        <Spinner className="size-3.5" />
        正在读取工作...
      </p>
      {PLACEHOLDER_LINES.map((width) => (
        <i key={width} className={classNames("h-3 rounded bg-hover", width)} />
      ))}
    </div>
  );
}

function OutlineRow({ item }: { item: SessionOutlineItem }) {
  return (
    <li className="flex items-start gap-2 px-1.5 py-1">
      <span className="mt-1 grid size-4 shrink-0 place-items-center text-ink-soft">
        <OutlineIcon item={item} />
      </span>
      <div
        className={classNames(
          "min-w-0 rounded-md px-2 py-1 text-xs leading-[17px]",
          item.role === "user" && "bg-accent/10",
          item.role === "status" && "bg-waiting/12",
        )}
      >
        <div className="line-clamp-2 break-words">
          {/* The person's messages are shown as plain text, because they may look like Markdown by accident. */}
          {item.role === "user" && item.preview}
          {(item.role !== "user" || !item.preview) && (
            <Suspense fallback={item.preview}>
              <CompactMarkdown text={item.preview || "(空消息)"} />
            </Suspense>
          )}
        </div>
      </div>
    </li>
  );
}

function OutlineIcon({ item }: { item: SessionOutlineItem }) {
  const channels = useAtomValue(modelChannelsAtom);
  if (item.role === "status") return <Info className="size-3.5" />;
  if (item.role === "user" && item.avatar) return <UserAvatar avatar={item.avatar} size={16} />;
  if (item.model) return <ModelLogo modelId={item.model} provider={getModelProvider(item.model, channels)} />;
  return <Bot className="size-3.5" />;
}
