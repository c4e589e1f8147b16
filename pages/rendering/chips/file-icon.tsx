import { DefaultFileIcon, DefaultFolderIcon, getIconForFile, getIconForFolder } from "@react-symbols/icons/utils";
import { memo } from "react";
import { classNames } from "../../ui/class-names.ts";

interface FileIconProps {
  /** The name of the file or folder, without its path. */
  name: string;
  isDirectory?: boolean;
  size?: number;
  className?: string;
}

/** The icon of a file. It is chosen by the whole name first, then by the extension. */
export const FileIcon = memo(({ name, isDirectory = false, size = 16, className }: FileIconProps) => (
  <span
    aria-hidden
    className={classNames("inline-block shrink-0 [&>svg]:size-full", className)}
    style={{ width: size, height: size }}
  >
    {isDirectory
      ? (getIconForFolder({ folderName: name }) ?? <DefaultFolderIcon />)
      : (getIconForFile({ fileName: name, autoAssign: true }) ?? <DefaultFileIcon />)}
  </span>
));
