import { Slider as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

interface SliderProps extends ComponentProps<typeof Kit.Root> {
  thumbAriaLabel?: string;
}

export function Slider({ className, thumbAriaLabel, ...props }: SliderProps) {
  return (
    <Kit.Root className={classNames("no-drag relative flex h-5 w-full touch-none items-center", className)} {...props}>
      <Kit.Track className="relative h-1.5 grow overflow-hidden rounded-full bg-hover">
        <Kit.Range className="absolute h-full bg-accent" />
      </Kit.Track>
      <Kit.Thumb
        aria-label={thumbAriaLabel}
        className="block size-4 rounded-full border-2 border-accent bg-raised transition-colors hover:bg-hover"
      />
    </Kit.Root>
  );
}
