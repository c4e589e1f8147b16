// The scroll bar on the right of a list whose own scroll bar is hidden.
import { type PointerEvent, useRef, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { scrollBehavior, useMessageList } from "./message-list-scroller.tsx";
import { stopFollowing } from "./scroll-position-keeper.ts";
import { useListLook } from "./visible-messages.ts";

const SMALLEST_THUMB = 0.1;

export function ScrollTrack() {
  const messageList = useMessageList();
  const thumb = useRef<HTMLDivElement>(null);
  const [grip, setGrip] = useState<{ y: number; scrollTop: number }>();
  useListLook(messageList, ({ scrollTop, scrollHeight, clientHeight }) => {
    const share = scrollHeight ? Math.max(SMALLEST_THUMB, clientHeight / scrollHeight) : 1;
    const progress = scrollHeight > clientHeight ? scrollTop / (scrollHeight - clientHeight) : 0;
    Object.assign(thumb.current?.style ?? {}, { height: `${share * 100}%`, top: `${progress * (1 - share) * 100}%` });
  });

  const press = (event: PointerEvent<HTMLElement>) => {
    const list = messageList.scrollRef.current;
    if (!list || event.button !== 0) return;
    // Prevents text from being selected while dragging.
    event.preventDefault();
    stopFollowing(messageList);
    if (event.target === thumb.current) {
      event.currentTarget.setPointerCapture(event.pointerId);
      return setGrip({ y: event.clientY, scrollTop: list.scrollTop });
    }
    const { top, height } = event.currentTarget.getBoundingClientRect();
    list.scrollTo({
      top: ((event.clientY - top) / height) * (list.scrollHeight - list.clientHeight),
      behavior: scrollBehavior(),
    });
  };
  const drag = ({ clientY, currentTarget: track }: PointerEvent<HTMLElement>) => {
    const list = messageList.scrollRef.current;
    if (!grip || !list) return;
    const travel = track.clientHeight - thumb.current!.offsetHeight;
    if (travel > 0)
      list.scrollTop = grip.scrollTop + ((clientY - grip.y) / travel) * (list.scrollHeight - list.clientHeight);
  };
  return (
    <div
      aria-hidden
      data-scroll-track
      onPointerDown={press}
      onPointerMove={drag}
      onLostPointerCapture={() => setGrip(undefined)}
      className={classNames("pointer-events-auto relative my-4 w-2 shrink-0 self-stretch", grip && "cursor-grabbing")}
    >
      <div
        ref={thumb}
        className={classNames(
          "absolute inset-x-0 rounded-full border border-transparent bg-clip-padding",
          grip ? "bg-ink-soft/60" : "cursor-grab bg-ink-soft/25 hover:bg-ink-soft/45",
        )}
      />
    </div>
  );
}
