// The card of a result file, with its kind, its version, and buttons for it.
import { useAtomValue } from "jotai";
import type { DragEvent } from "react";
import { FileName } from "../../rendering/chips/file-name.tsx";
import { artifactKindLabels, formatArtifactTime } from "../../rules/artifacts.ts";
import { setFileDragData } from "../../rules/file-drag.ts";
import { useAttachFileAndFocusComposer } from "../../state/composer-focus.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { Button } from "../../ui/button.tsx";
import { ArtifactThumbnail } from "./artifact-thumbnail.tsx";
import type { Artifact } from "./turn-artifacts.ts";

export function ArtifactCard({ artifact, onOpen }: { artifact: Artifact; onOpen: () => void }) {
  const { path, name, folder, kind, isCopy, versions, changes, updatedAt } = artifact;
  const sessionId = useAtomValue(currentAgentSessionIdAtom);
  const attachFile = useAttachFileAndFocusComposer();
  const time = formatArtifactTime(updatedAt);
  const caption = [
    isCopy ? "附件的副本" : versions === undefined ? "当前版本" : `第 ${versions} 版`,
    changes === undefined ? artifactKindLabels[kind] : `改动 ${changes} 次`,
    // Only the agent's versions are counted, and the person may have changed the file since.
    versions === undefined ? time : `最后修改 ${time}`,
  ].join(" · ");
  const onDragStart = ({ dataTransfer }: DragEvent) =>
    setFileDragData(dataTransfer, [{ path, name, isDirectory: false, scope: "session" }]);
  return (
    <article className="@container flex min-w-0 items-center gap-1 rounded-lg border border-line bg-raised pr-2 transition-[border-color] hover:border-ink-soft/40">
      <button
        type="button"
        draggable
        onDragStart={onDragStart}
        aria-label={`阅读成果：${name}`}
        onClick={onOpen}
        className="flex min-w-0 flex-1 items-center gap-3 rounded-lg p-2.5 text-left @max-xs:[&>:first-child]:hidden"
      >
        <ArtifactThumbnail artifact={artifact} />
        <span className="flex min-w-0 flex-col">
          <span title={folder + name} className="flex font-medium text-sm">
            <FileName folder={folder} name={name} />
          </span>
          <span className="truncate text-ink-soft text-xs tabular-nums">{caption}</span>
        </span>
        <span className="ml-auto @max-xs:hidden shrink-0 text-accent text-xs">打开阅读 →</span>
      </button>
      <Button
        variant="ghost"
        size="sm"
        aria-label={`继续修改成果：${name}`}
        onClick={() => sessionId && attachFile({ sessionId, path, name })}
        className="px-2"
      >
        继续修改
      </Button>
    </article>
  );
}
