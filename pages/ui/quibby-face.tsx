import { classNames } from "./class-names.ts";
import face from "./quibby-face.webp?no-inline";

/** The mascot. The text beside it says what it stands for. */
export function QuibbyFace({ className }: { className?: string }) {
  return <img src={face} alt="" draggable={false} className={classNames("shrink-0", className)} />;
}
