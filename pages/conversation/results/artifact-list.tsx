// Under a finished turn: the files it made, the important ones as cards and the others behind a line.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useAtomValue } from "jotai";
import { ChevronRight, FileCog } from "lucide-react";
import { memo, useMemo, useState } from "react";
import { formatArtifactTime } from "../../rules/artifacts.ts";
import { useOpenFilePreview } from "../../state/open-file.ts";
import { classNames } from "../../ui/class-names.ts";
import { workFoldersAtomFamily } from "../folders.ts";
import { ArtifactCard } from "./artifact-card.tsx";
import { type Artifact, createTurnArtifactsAtom } from "./turn-artifacts.ts";

interface TurnArtifactsProps {
  sessionId: string;
  turnMessages: SDKMessage[];
}

export const TurnArtifacts = memo(({ sessionId, turnMessages }: TurnArtifactsProps) => {
  const artifacts = useAtomValue(
    useMemo(() => createTurnArtifactsAtom(sessionId, turnMessages), [sessionId, turnMessages]),
  );
  const { workingFolder } = useAtomValue(workFoldersAtomFamily(sessionId));
  const openFilePreview = useOpenFilePreview();
  if (artifacts.length === 0) return null;
  const open = ({ path }: Artifact) =>
    openFilePreview(sessionId, {
      filePath: path,
      previewOnly: true,
      ...(workingFolder && { dirPath: workingFolder, basePaths: [workingFolder] }),
    });
  return (
    <section aria-label="工作成果" className="mt-2 flex flex-col gap-2">
      <DeliverableList files={artifacts.filter(({ isResult }) => isResult)} onOpen={open} />
      <ProcessFileList files={artifacts.filter(({ isResult }) => !isResult)} onOpen={open} />
    </section>
  );
});

interface FileListProps {
  files: Artifact[];
  onOpen(file: Artifact): void;
}

const SHOWN_CARDS = 2;
const joinNames = (files: Artifact[]) => files.map(({ name }) => name).join(" · ");

function DeliverableList({ files, onOpen }: FileListProps) {
  const [isExpanded, setIsExpanded] = useState(false);
  const others = files.slice(SHOWN_CARDS);
  if (files.length === 0) return null;
  return (
    <>
      <p className="text-ink-soft text-xs">成果</p>
      <div className="flex flex-col gap-2">
        {(isExpanded ? files : files.slice(0, SHOWN_CARDS)).map((file) => (
          <ArtifactCard key={file.path} artifact={file} onOpen={() => onOpen(file)} />
        ))}
      </div>
      {others.length > 0 && (
        <button
          type="button"
          data-placement="after"
          aria-expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
          className="flex h-7 min-w-0 items-center gap-2 self-start rounded-md px-1.5 text-ink-soft text-xs hover:bg-hover hover:text-ink"
        >
          <span className="shrink-0">{isExpanded ? "收起" : `还有 ${others.length} 份成果`}</span>
          <span className="truncate">{joinNames(others)}</span>
        </button>
      )}
    </>
  );
}

/** `standalone`: no cards stand before it. */
export function ProcessFileList({ files, onOpen, standalone = false }: FileListProps & { standalone?: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  if (files.length === 0) return null;
  return (
    <div data-open={isOpen}>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="flex h-7 min-w-0 max-w-full items-center gap-2 rounded-md px-1.5 text-ink-soft text-xs hover:bg-hover hover:text-ink"
      >
        <FileCog aria-hidden className="size-3.5 shrink-0" />
        <span className="shrink-0">{`${standalone ? "" : "另有 "}${files.length} 个过程文件`}</span>
        <span className="truncate">{joinNames(files)}</span>
        <ChevronRight
          aria-hidden
          className={classNames("size-3.5 shrink-0 transition-[rotate]", isOpen && "rotate-90")}
        />
      </button>
      {isOpen && (
        <ul aria-label="过程文件" className="mt-1 ml-3 border-line border-l pl-2">
          {files.map((file) => (
            <li key={file.path}>
              <button
                type="button"
                aria-label={`打开过程文件：${file.name}`}
                title={file.path}
                onClick={() => onOpen(file)}
                className="flex h-8 w-full items-center gap-3 rounded-md px-2 text-sm hover:bg-hover"
              >
                <span className="truncate">{file.name}</span>
                <time className="ml-auto shrink-0 text-ink-soft text-xs tabular-nums">
                  {formatArtifactTime(file.updatedAt)}
                </time>
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
