import { classNames } from "./class-names.ts";
import face from "./quibby-face.webp?no-inline";

/** The mascot. It has no alternative text, because the text next to it has the same meaning. */
export function QuibbyFace({ className }: { className?: string }) {
  return <img src={face} alt="" draggable={false} className={classNames("shrink-0", className)} />;
}
