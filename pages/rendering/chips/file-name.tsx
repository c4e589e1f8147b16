// The name of a file behind its folder, which is paler and gives way first.
import { classNames } from "../../ui/class-names.ts";

interface FileNameProps {
  /** As `shownFolder` gives it; empty for none. */
  folder: string;
  name: string;
  className?: string;
}

export const FileName = ({ folder, name, className }: FileNameProps) => (
  <span className={classNames("flex min-w-0", className)}>
    {folder && <span className="min-w-3 shrink-999 truncate font-normal text-ink-soft">{folder}</span>}
    <span className="truncate">{name}</span>
  </span>
);
