import type { SyntheticEvent } from "react";

/** For `onLoad`: a drawing without a size of its own takes the room that there is. */
export function giveWidth({ currentTarget }: SyntheticEvent<HTMLImageElement>): void {
  if (currentTarget.width === 0) currentTarget.style.width = "100%";
}
