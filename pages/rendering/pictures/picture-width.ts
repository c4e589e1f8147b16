import type { SyntheticEvent } from "react";

/** For `onLoad`: an SVG without a size fills the available width. */
export function giveWidth({ currentTarget }: SyntheticEvent<HTMLImageElement>): void {
  if (currentTarget.width === 0) currentTarget.style.width = "100%";
}
