// The name of a file behind its folder, which is paler.
import { classNames } from "../../ui/class-names.ts";

interface FileNameProps {
  /** As `shownFolder` gives it; empty for none. */
  folder: string;
  name: string;
  className?: string;
}

/** What is too long is cut at its beginning, since the end tells one file from another. It is copied as one text. */
export const FileName = ({ folder, name, className }: FileNameProps) => (
  <span className={classNames("min-w-0 truncate text-left [direction:rtl]", className)}>
    <bdi>
      {folder && <span className="font-normal text-ink-soft">{folder}</span>}
      {name}
    </bdi>
  </span>
);
