import { useAtom } from "jotai";
import { FolderTree } from "lucide-react";
import { Button } from "../../ui/button.tsx";
import { projectRailStateAtom } from "../state/layout.ts";

/** Opens the rail beside the work, or folds it. */
export function RailToggle({ text }: { text: string }) {
  const [{ expanded }, setRail] = useAtom(projectRailStateAtom);
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-label="项目目录"
      aria-pressed={expanded}
      data-companion="files"
      onClick={() => setRail({ expanded: !expanded })}
      className="aria-pressed:bg-hover aria-pressed:text-ink"
    >
      <FolderTree />
      {text}
    </Button>
  );
}
