import shape from "./brand-mark.svg";
import { classNames } from "./class-names.ts";

/** The logo: an open book in the shape of a V, in the accent colour. */
export function BrandMark({ className }: { className?: string }) {
  return (
    <span
      role="img"
      aria-label="Velmora"
      className={classNames("inline-block size-4 shrink-0 bg-accent", className)}
      style={{ mask: `url("${shape}") center / contain no-repeat` }}
    />
  );
}
