// Shows a picture that can be zoomed, and moved by dragging if it is larger than the preview.
import { type PointerEvent, useEffect, useRef, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { ZoomBar } from "./zoom-bar.tsx";

const ZOOM = { first: 0.25, smallest: 0.1, largest: 5, button: 1.5, wheel: 1.04 };

const zoomedBy = (factor: number) => (zoom: number) => Math.min(ZOOM.largest, Math.max(ZOOM.smallest, zoom * factor));

export function ImageBody({ src, name }: { src: string; name: string }) {
  const area = useRef<HTMLDivElement>(null);
  /** The position in the picture where dragging started. */
  const grip = useRef<{ x: number; y: number }>(null);
  const [zoom, setZoom] = useState(ZOOM.first);
  const [naturalWidth, setNaturalWidth] = useState(0);

  useEffect(() => {
    const element = area.current;
    const onWheel = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      setZoom(zoomedBy(event.deltaY < 0 ? ZOOM.wheel : 1 / ZOOM.wheel));
    };
    // React's listener is passive, so it couldn't prevent the browser from zooming the whole page.
    element?.addEventListener("wheel", onWheel, { passive: false });
    return () => element?.removeEventListener("wheel", onWheel);
  }, []);

  const press = ({ button, currentTarget, clientX, clientY, pointerId }: PointerEvent) => {
    if (button !== 0 || zoom <= 1 || !area.current) return;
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
            zoom > 1 && "w-max cursor-grab active:cursor-grabbing",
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
            style={{ width: naturalWidth * zoom || "100%" }}
            className={classNames("m-auto", zoom > 1 ? "max-w-none" : "min-w-0")}
          />
        </div>
      </div>
      <ZoomBar
        percent={Math.round(zoom * 100)}
        onZoom={(direction) => setZoom(zoomedBy(direction === "in" ? ZOOM.button : 1 / ZOOM.button))}
      />
    </div>
  );
}
