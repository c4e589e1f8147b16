// The pictures of a message. A click opens them in full size.
import { useStore } from "jotai";
import { Download } from "lucide-react";
import { useEffect, useState } from "react";
import { ImagePreviewDialog } from "../../rendering/pictures/image-preview-dialog.tsx";
import type { AttachedFile } from "../../rules/message-parts.ts";
import { getMimeTypeForFileName, isRootedPath } from "../../rules/paths.ts";
import { setMapKey } from "../../state/collections.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { attachEditedImage } from "../composer/attachments/pending-attachments.ts";

interface AttachedImagesProps {
  images: AttachedFile[];
  sessionId: string | undefined;
}

export function AttachedImages({ images, sessionId }: AttachedImagesProps) {
  const [sources, setSources] = useState(new Map<string, string>());
  const [shown, setShown] = useState<number | null>(null);
  const store = useStore();
  const attachEdited = (dataUrl: string) => {
    const target = sessionId ?? store.get(currentAgentSessionIdAtom);
    if (target) attachEditedImage(store, target, dataUrl);
  };
  return (
    <div className="flex flex-wrap gap-2">
      {images.map((image, index) => (
        <AttachedImageThumb
          key={image.path}
          image={image}
          sessionId={sessionId}
          onOpen={() => setShown(index)}
          onLoaded={(source) =>
            setSources((known) => (known.has(image.path) ? known : setMapKey(known, image.path, source)))
          }
        />
      ))}
      <ImagePreviewDialog
        images={images.map((image) => ({
          src: sources.get(image.path) ?? "",
          alt: image.filename,
          onSave: () => saveImage(image, sessionId),
          onEditComplete: attachEdited,
        }))}
        index={shown ?? 0}
        open={shown !== null}
        onOpenChange={(isOpen) => setShown(isOpen ? 0 : null)}
        onIndexChange={setShown}
      />
    </div>
  );
}

function saveImage({ path, filename }: AttachedFile, sessionId: string | undefined): void {
  pageBridge
    .saveImageAs(path, filename, { sessionId })
    .catch((error) => console.error("[AttachedImageThumb] 保存图片失败:", error));
}

interface ThumbProps {
  image: AttachedFile;
  sessionId: string | undefined;
  onOpen(): void;
  onLoaded(source: string): void;
}

function AttachedImageThumb({ image, sessionId, onOpen, onLoaded }: ThumbProps) {
  const { filename, path } = image;
  const [state, setState] = useState<{ source?: string; hasFailed?: boolean }>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: the callbacks don't change the picture
  useEffect(() => {
    let isWanted = true;
    setState({});
    readImage(image, sessionId).then(
      (source) => {
        if (!isWanted) return;
        setState({ source });
        onLoaded(source);
      },
      (error) => {
        console.error("[AttachedImageThumb] 读取附件失败:", error);
        if (isWanted) setState({ hasFailed: true });
      },
    );
    return () => {
      isWanted = false;
    };
  }, [path, filename, sessionId]);

  if (state.hasFailed) {
    return (
      <p role="status" className="max-w-70 rounded-lg border border-line px-3 py-2 text-ink-soft text-xs">
        <span className="block truncate text-ink">{filename}</span>
        图片无法显示，请确认本地原图仍存在，或重新添加。
      </p>
    );
  }
  if (!state.source) {
    return <span role="img" aria-label={filename} className="h-35 w-50 animate-breathe rounded-lg bg-hover" />;
  }
  return (
    <span className="group/image relative inline-flex">
      <button type="button" aria-label={`放大图片：${filename}`} onClick={onOpen} className="cursor-zoom-in rounded-lg">
        <img
          src={state.source}
          alt={filename}
          draggable={false}
          onError={() => setState({ hasFailed: true })}
          className="max-h-50 max-w-75 rounded-lg border border-line"
        />
      </button>
      <button
        type="button"
        aria-label="保存图片"
        title="保存图片"
        onClick={() => saveImage(image, sessionId)}
        className="absolute right-2 bottom-2 grid size-7 place-items-center rounded-md border border-line bg-raised text-ink-soft opacity-0 hover:text-ink focus-visible:opacity-100 group-hover/image:opacity-100"
      >
        <Download aria-hidden className="size-4" />
      </button>
    </span>
  );
}

/** In older messages, the path is relative to the program's own folder. */
async function readImage({ path, filename }: AttachedFile, sessionId: string | undefined): Promise<string> {
  if (isRootedPath(path)) {
    const file = await pageBridge.resolveFilePath(path, { sessionId, unasked: true });
    if (!file) throw new Error("本地图片不存在或无法读取");
    return file.url;
  }
  const type = getMimeTypeForFileName(filename);
  const data = await pageBridge.readAttachment(path);
  return `data:${type.startsWith("image/") ? type : "image/png"};base64,${data}`;
}
