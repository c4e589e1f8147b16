import { LoaderCircle } from "lucide-react";
import { classNames } from "./class-names.ts";

/** Says that something is under way; the text beside it says what. */
export function Spinner({ className }: { className?: string }) {
  return <LoaderCircle aria-hidden className={classNames("size-4 shrink-0 animate-spin", className)} />;
}
