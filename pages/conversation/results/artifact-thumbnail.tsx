// A small preview of a result file: the picture itself, or a drawing for its kind of file.
import { useAtomValue } from "jotai";
import { Play } from "lucide-react";
import { useEffect, useState } from "react";
import { artifactKindLabels } from "../../rules/artifacts.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import type { Artifact } from "./turn-artifacts.ts";

const CELLS = Array.from({ length: 24 }, (_, index) => index);
/** The lengths of the lines in the drawing, as percentages of its width. */
const LINES = [100, 92, 97, 60, 95, 88, 72];

const titleOf = ({ name }: Artifact) => name.replace(/\.[^.]+$/, "");

export function ArtifactThumbnail({ artifact }: { artifact: Artifact }) {
  const { kind, versions = 1 } = artifact;
  const picture = usePicture(artifact);
  return (
    <span
      aria-hidden
      data-kind={kind}
      className="relative flex h-14 w-18 shrink-0 flex-col justify-center gap-1 overflow-hidden rounded-md border border-line bg-page p-1.5 text-[8px] leading-none"
    >
      {picture && <img src={picture} alt="" draggable={false} className="absolute inset-0 size-full object-cover" />}
      {kind === "image" && !picture && (
        <span className="text-center text-[10px] text-ink-soft">{artifactKindLabels.image}</span>
      )}
      {kind === "video" && <Play className="mx-auto size-5 text-accent" />}
      {kind !== "image" && kind !== "video" && kind !== "presentation" && (
        <b className="shrink-0 truncate font-semibold leading-2.5">{titleOf(artifact)}</b>
      )}
      {kind !== "image" && kind !== "video" && <ArtifactPlaceholder artifact={artifact} />}
      {versions > 1 && (
        <span className="absolute right-0 bottom-0 rounded-tl bg-accent px-1 py-0.5 text-[9px] text-on-accent">
          v{versions}
        </span>
      )}
    </span>
  );
}

export function ArtifactPlaceholder({ artifact }: { artifact: Artifact }) {
  if (artifact.kind === "presentation") {
    return (
      <span className="grid aspect-video place-items-center rounded-xs bg-accent/15 px-1 text-center font-semibold text-accent">
        <span className="line-clamp-2 break-all leading-2.5">{titleOf(artifact)}</span>
      </span>
    );
  }
  if (artifact.kind === "spreadsheet") {
    return (
      <span className="grid flex-1 grid-cols-4 gap-px">
        {CELLS.map((cell) => (
          <i key={cell} className={cell < 4 ? "bg-done/40" : "bg-line"} />
        ))}
      </span>
    );
  }
  return (
    <span className="flex flex-1 flex-col justify-between">
      {LINES.map((width) => (
        <i key={width} style={{ width: `${width}%` }} className="h-0.5 rounded-full bg-line" />
      ))}
    </span>
  );
}

function usePicture({ path, kind, updatedAt }: Artifact): string | undefined {
  const sessionId = useAtomValue(currentAgentSessionIdAtom) ?? undefined;
  const [address, setAddress] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file that was changed has another picture
  useEffect(() => {
    if (kind !== "image") return;
    let isWanted = true;
    pageBridge
      .resolveFilePath(path, { sessionId, unasked: true })
      .then((file) => isWanted && setAddress(file?.url))
      .catch((error) => console.warn("[工作成果] 无法读取图片:", error));
    return () => {
      isWanted = false;
    };
  }, [path, kind, sessionId, updatedAt]);
  return address;
}
