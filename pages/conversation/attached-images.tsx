// The pictures of a message. A click opens them in full size.
import { useStore } from "jotai";
import { Download } from "lucide-react";
import { useEffect, useState } from "react";
import { ImagePreviewDialog } from "../rendering/pictures/image-preview-dialog.tsx";
import type { AttachedFile } from "../rules/message-parts.ts";
import { getMimeTypeForFileName, isRootedPath } from "../rules/paths.ts";
import { setMapKey } from "../state/collections.ts";
import { currentAgentSessionIdAtom } from "../state/sessions.ts";
import { attachEditedImage } from "./composer/attachments/pending-attachments.ts";

interface AttachedImagesProps {
  images: AttachedFile[];
  sessionId: string | undefined;
  /** When the message was sent. A picture that was changed since says so. */
  sentAt?: number;
}

export function AttachedImages({ images, sessionId, sentAt }: AttachedImagesProps) {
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
          sentAt={sentAt}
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

interface ReadPicture {
  source: string;
  changedAt?: number;
}

/** The copy of an attachment may be saved a moment after its message was written. */
const SAVING_MS = 5000;

interface ThumbProps {
  image: AttachedFile;
  sessionId: string | undefined;
  sentAt: number | undefined;
  onOpen(): void;
  onLoaded(source: string): void;
}

function AttachedImageThumb({ image, sessionId, sentAt, onOpen, onLoaded }: ThumbProps) {
  const { filename, path } = image;
  const [state, setState] = useState<{ source?: string; changedAt?: number; hasFailed?: boolean }>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: the callbacks don't change the picture
  useEffect(() => {
    let isWanted = true;
    setState({});
    readImage(image, sessionId).then(
      (picture) => {
        if (!isWanted) return;
        setState(picture);
        onLoaded(picture.source);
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
  const hasChanged = sentAt !== undefined && (state.changedAt ?? 0) > sentAt + SAVING_MS;
  return (
    <span className="flex flex-col items-start gap-1">
      <span className="group/image relative inline-flex">
        <button
          type="button"
          aria-label={`放大图片：${filename}`}
          onClick={onOpen}
          className="cursor-zoom-in rounded-lg"
        >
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
      {hasChanged && <small className="text-ink-soft text-xs">发送以后改过，这是现在的样子</small>}
    </span>
  );
}

/** In older messages, the path is relative to the program's own folder. */
async function readImage({ path, filename }: AttachedFile, sessionId: string | undefined): Promise<ReadPicture> {
  if (isRootedPath(path)) {
    const file = await pageBridge.resolveFilePath(path, { sessionId, unasked: true });
    if (!file) throw new Error("本地图片不存在或无法读取");
    return { source: file.url, changedAt: Number(file.stamp.split(":")[1]) };
  }
  const type = getMimeTypeForFileName(filename);
  const data = await pageBridge.readAttachment(path);
  return { source: `data:${type.startsWith("image/") ? type : "image/png"};base64,${data}` };
}
