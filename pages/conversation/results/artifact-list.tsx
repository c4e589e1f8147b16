// The files that a finished turn has created: the most important ones as cards, the others in a list that can be
// expanded.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useAtomValue } from "jotai";
import { ChevronRight, FileCog } from "lucide-react";
import { memo, useMemo, useState } from "react";
import { FileName } from "../../rendering/chips/file-name.tsx";
import { formatArtifactTime } from "../../rules/artifacts.ts";
import { useOpenFilePreview } from "../../state/open-file.ts";
import { classNames } from "../../ui/class-names.ts";
import { sessionFoldersAtomFamily } from "../folders.ts";
import { ArtifactCard } from "./artifact-card.tsx";
import { type Artifact, createTurnArtifactsAtom, joinNames } from "./turn-artifacts.ts";

interface TurnArtifactsProps {
  sessionId: string;
  turnMessages: SDKMessage[];
}

export const TurnArtifacts = memo(({ sessionId, turnMessages }: TurnArtifactsProps) => {
  const artifacts = useAtomValue(
    useMemo(() => createTurnArtifactsAtom(sessionId, turnMessages), [sessionId, turnMessages]),
  );
  const { workingFolder } = useAtomValue(sessionFoldersAtomFamily(sessionId));
  const openFilePreview = useOpenFilePreview();
  if (artifacts.length === 0) return null;
  const present = artifacts.filter(({ isGone }) => !isGone);
  const gone = artifacts.filter(({ isGone }) => isGone);
  const open = ({ path }: Artifact) =>
    openFilePreview(sessionId, {
      filePath: path,
      previewOnly: true,
      ...(workingFolder && { dirPath: workingFolder, basePaths: [workingFolder] }),
    });
  return (
    <section aria-label="工作成果" className="mt-2 flex flex-col gap-2">
      <DeliverableList files={present.filter(({ isResult }) => isResult)} onOpen={open} />
      <ProcessFileList files={present.filter(({ isResult }) => !isResult)} onOpen={open} />
      {gone.length > 0 && <p className="wrap-anywhere text-ink-soft text-xs">已改名、移走或删除：{joinNames(gone)}</p>}
    </section>
  );
});

interface FileListProps {
  files: Artifact[];
  onOpen(file: Artifact): void;
}

const SHOWN_CARDS = 2;
/** If there are more files than this, they are grouped by folder. */
const MOST_SINGLE = 12;

function DeliverableList({ files, onOpen }: FileListProps) {
  const [isExpanded, setIsExpanded] = useState(false);
  const others = files.slice(SHOWN_CARDS);
  const isGrouped = files.length > MOST_SINGLE;
  if (files.length === 0) return null;
  return (
    <>
      <p className="text-ink-soft text-xs">成果</p>
      <div className="flex flex-col gap-2">
        {(isExpanded && !isGrouped ? files : files.slice(0, SHOWN_CARDS)).map((file) => (
          <ArtifactCard key={file.path} artifact={file} onOpen={() => onOpen(file)} />
        ))}
        {isExpanded && isGrouped && <FileRows files={others} verb="阅读成果" onOpen={onOpen} />}
      </div>
      {others.length > 0 && (
        <button
          type="button"
          data-placement="after"
          aria-expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
          className="flex h-7 min-w-0 max-w-full items-center gap-2 self-start rounded-md px-1.5 text-ink-soft text-xs hover:bg-hover hover:text-ink"
        >
          <span className="shrink-0">{isExpanded ? "收起" : `还有 ${others.length} 份成果`}</span>
          <span className="truncate">{joinNames(others, files)}</span>
        </button>
      )}
    </>
  );
}

/** `standalone` means that there are no cards before the list. */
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
        <div className="mt-1 ml-3 border-line border-l pl-2">
          <FileRows label="过程文件" files={files} verb="打开过程文件" onOpen={onOpen} />
        </div>
      )}
    </div>
  );
}

interface FileRowsProps extends FileListProps {
  label?: string;
  /** The action of a click on a row. */
  verb: string;
}

/** Shows a row for each file or, if there are many, for each folder. */
function FileRows({ files, ...props }: FileRowsProps) {
  if (files.length <= MOST_SINGLE) return <SingleRows files={files} {...props} />;
  const folders = Map.groupBy(files, ({ folder }) => folder);
  return (
    <ul aria-label={props.label}>
      {[...folders].map(([folder, inside]) => (
        <li key={folder}>
          <details className="group/folder">
            <summary className="flex h-8 cursor-pointer items-center gap-2 rounded-md px-2 text-sm hover:bg-hover">
              <ChevronRight
                aria-hidden
                className="size-3.5 shrink-0 text-ink-soft transition-[rotate] group-open/folder:rotate-90"
              />
              <span className="max-w-1/2 shrink-0 truncate">{folder || "工作文件夹"}</span>
              <span className="shrink-0 text-ink-soft text-xs tabular-nums">{inside.length} 个文件</span>
              <span className="truncate text-ink-soft text-xs">{joinNames(inside)}</span>
            </summary>
            <div className="ml-3 border-line border-l pl-2">
              <SingleRows files={inside} {...props} label={undefined} isInFolder />
            </div>
          </details>
        </li>
      ))}
    </ul>
  );
}

function SingleRows({ label, files, verb, onOpen, isInFolder }: FileRowsProps & { isInFolder?: boolean }) {
  return (
    <ul aria-label={label}>
      {files.map((file) => (
        <li key={file.path}>
          <button
            type="button"
            aria-label={`${verb}：${file.name}`}
            title={file.path}
            onClick={() => onOpen(file)}
            className="flex h-8 w-full items-center gap-3 rounded-md px-2 text-sm hover:bg-hover"
          >
            <FileName folder={isInFolder ? "" : file.folder} name={file.name} />
            <time className="ml-auto shrink-0 text-ink-soft text-xs tabular-nums">
              {formatArtifactTime(file.updatedAt)}
            </time>
          </button>
        </li>
      ))}
    </ul>
  );
}
