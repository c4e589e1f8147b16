// A file's folder and name. The folder is paler.
import { classNames } from "../../ui/class-names.ts";

interface FileNameProps {
  /** The result of `shownFolder`, or empty for none. */
  folder: string;
  name: string;
  className?: string;
}

/**
 * If the text is too long, its beginning is cut off, because files differ in their ends. It can be copied as one text.
 */
export const FileName = ({ folder, name, className }: FileNameProps) => (
  <span className={classNames("min-w-0 truncate text-left [direction:rtl]", className)}>
    <bdi>
      {folder && <span className="font-normal text-ink-soft">{folder}</span>}
      {name}
    </bdi>
  </span>
);
