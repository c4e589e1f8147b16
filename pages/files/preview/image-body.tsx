// Shows a picture that can be zoomed, and moved by dragging if it is larger than the preview.
import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { ZoomBar } from "./zoom-bar.tsx";

const ZOOM = { first: 0.25, smallest: 0.1, largest: 5, button: 1.5, wheel: 1.04 };
/** The padding on both sides, and a scroll bar. */
const MARGINS = 48;

export function ImageBody({ src, name }: { src: string; name: string }) {
  const area = useRef<HTMLDivElement>(null);
  /** The position in the picture where dragging started. */
  const grip = useRef<{ x: number; y: number }>(null);
  const [room, setRoom] = useState(Number.POSITIVE_INFINITY);
  const [naturalWidth, setNaturalWidth] = useState(0);
  /** Until the person zooms, the whole width is shown. */
  const [chosen, setChosen] = useState<number>();
  const first = naturalWidth > 0 ? Math.min(ZOOM.first, room / naturalWidth) : ZOOM.first;
  const zoom = chosen ?? first;
  const width = naturalWidth * zoom;
  const isMovable = zoom > 1 || width > room;

  const zoomBy = (factor: number) =>
    setChosen((before = first) => Math.min(ZOOM.largest, Math.max(Math.min(ZOOM.smallest, first), before * factor)));
  const onWheel = useEffectEvent((event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    zoomBy(event.deltaY < 0 ? ZOOM.wheel : 1 / ZOOM.wheel);
  });

  useEffect(() => {
    const element = area.current!;
    const turn = (event: WheelEvent) => onWheel(event);
    // React's listener is passive, so it couldn't prevent the browser from zooming the whole page.
    element.addEventListener("wheel", turn, { passive: false });
    const sizes = new ResizeObserver(() => setRoom(Math.max(1, element.offsetWidth - MARGINS)));
    sizes.observe(element);
    return () => {
      element.removeEventListener("wheel", turn);
      sizes.disconnect();
    };
  }, []);

  const press = ({ button, currentTarget, clientX, clientY, pointerId }: PointerEvent) => {
    if (button !== 0 || !isMovable || !area.current) return;
    currentTarget.setPointerCapture(pointerId);
    grip.current = { x: area.current.scrollLeft + clientX, y: area.current.scrollTop + clientY };
  };
  const move = ({ clientX, clientY }: PointerEvent) => {
    if (grip.current) area.current?.scrollTo(grip.current.x - clientX, grip.current.y - clientY);
  };
  return (
    <div className="relative h-full">
      <div ref={area} data-scroller className="h-full overflow-auto">
        <div
          className={classNames(
            "flex min-h-full min-w-full p-4",
            isMovable && "w-max cursor-grab active:cursor-grabbing",
          )}
          onPointerDown={press}
          onPointerMove={move}
          onLostPointerCapture={() => (grip.current = null)}
        >
          <img
            src={src}
            alt={name || "Image"}
            draggable={false}
            onLoad={({ currentTarget }) => setNaturalWidth(currentTarget.naturalWidth)}
            style={{ width: width || "100%" }}
            className={classNames("m-auto", isMovable ? "max-w-none" : "min-w-0")}
          />
        </div>
      </div>
      <ZoomBar
        percent={Math.round(zoom * 100)}
        onZoom={(direction) => zoomBy(direction === "in" ? ZOOM.button : 1 / ZOOM.button)}
      />
    </div>
  );
}
