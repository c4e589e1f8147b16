import { Check, LoaderCircle, Mic } from "lucide-react";
import { classNames } from "../ui/class-names.ts";
import type { DictationView } from "./dictation-view.ts";

const BAR_FACTORS = [0.6, 1, 0.75, 0.9, 0.5];

/** The round status icon of a dictation. While recording, its bars show the volume. */
export function StatusBadge({ status, volume }: Pick<DictationView, "status" | "volume">) {
  return (
    <span
      aria-hidden
      className={classNames(
        "flex size-9 shrink-0 items-center justify-center gap-0.5 rounded-full [&_svg]:size-4",
        status === "error" ? "bg-danger/15 text-danger" : "bg-accent/15 text-accent",
      )}
    >
      {status === "recording" &&
        BAR_FACTORS.map((factor) => (
          <i
            key={factor}
            className="w-0.5 rounded-full bg-current transition-[height] duration-150"
            style={{ height: Math.max(4, Math.round(volume * factor * 16)) }}
          />
        ))}
      {status === "stopping" && <LoaderCircle className="animate-spin" />}
      {status === "completed" && <Check />}
      {["idle", "opening", "error"].includes(status) && <Mic />}
    </span>
  );
}
