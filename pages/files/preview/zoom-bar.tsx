import { Minus, Plus } from "lucide-react";
import { IconButton } from "../../ui/icon-button.tsx";

/** The zoom buttons above a picture or a PDF. */
export function ZoomBar({ percent, onZoom }: { percent: number; onZoom(direction: "in" | "out"): void }) {
  return (
    <div
      data-velmora-find-ignore
      className="absolute bottom-corner left-1/2 z-10 flex -translate-x-1/2 items-center rounded-lg border border-line bg-raised p-0.5 shadow-menu"
    >
      <IconButton label="缩小" icon={Minus} onClick={() => onZoom("out")} />
      <output className="w-12 text-center text-xs tabular-nums">{percent}%</output>
      <IconButton label="放大" icon={Plus} onClick={() => onZoom("in")} />
    </div>
  );
}
