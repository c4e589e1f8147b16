// The pictures and files of a message.
import type { AttachmentRecord } from "@velmora/shared/types/chat.ts";
import { Download, File } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { ImagePreviewDialog } from "../pictures/image-preview-dialog.tsx";
import { giveWidth } from "../pictures/picture-width.ts";
import { isImageMediaType, truncateFileName } from "./attachment-files.ts";

const saveImage = ({ localPath, filename }: AttachmentRecord) => {
  pageBridge
    .saveImageAs(localPath, filename)
    .catch((error) => console.error("[MessageAttachments] 保存图片失败:", error));
};

interface MessageAttachmentsProps {
  attachments: readonly AttachmentRecord[];
  /** If given, pictures can be edited. Called with the result as a PNG data address. */
  onImageEditComplete?: (dataUrl: string) => void;
}

export function MessageAttachments({ attachments, onImageEditComplete }: MessageAttachmentsProps) {
  const images = attachments.filter(({ mediaType }) => isImageMediaType(mediaType));
  const files = attachments.filter(({ mediaType }) => !isImageMediaType(mediaType));
  const isSingle = images.length === 1 && files.length === 0;
  const [loaded, setLoaded] = useState<ReadonlyMap<string, string>>(new Map());
  const [shown, setShown] = useState<number | null>(null);
  const onLoaded = (id: string, address: string) =>
    setLoaded((known) => (known.has(id) ? known : new Map(known).set(id, address)));
  return (
    <div className="flex flex-col gap-2">
      {images.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {images.map((image, index) => (
            <MessageAttachmentImage
              key={image.id}
              attachment={image}
              isSingle={isSingle}
              index={index}
              onOpen={setShown}
              onLoaded={onLoaded}
            />
          ))}
          <ImagePreviewDialog
            images={images.map((image) => ({
              src: loaded.get(image.id) ?? "",
              alt: image.filename,
              onSave: () => saveImage(image),
              onEditComplete: onImageEditComplete,
            }))}
            index={shown ?? 0}
            open={shown !== null}
            onOpenChange={(open) => setShown(open ? 0 : null)}
            onIndexChange={setShown}
          />
        </div>
      )}
      {files.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {files.map((file) => (
            <AttachmentFileChip key={file.id} attachment={file} />
          ))}
        </div>
      )}
    </div>
  );
}

interface MessageAttachmentImageProps {
  attachment: AttachmentRecord;
  /** The message has no other picture. It is shown completely instead of as a square. */
  isSingle: boolean;
  index: number;
  onOpen(index: number): void;
  onLoaded(id: string, address: string): void;
}

export function MessageAttachmentImage(props: MessageAttachmentImageProps) {
  const { attachment, isSingle, index, onOpen, onLoaded } = props;
  const { id, localPath, mediaType, filename } = attachment;
  const [address, setAddress] = useState<string>();
  const report = useRef(onLoaded);
  report.current = onLoaded;
  useEffect(() => {
    let isWanted = true;
    pageBridge
      .readAttachment(localPath)
      .then((data) => {
        if (!isWanted) return;
        const loaded = `data:${mediaType};base64,${data}`;
        setAddress(loaded);
        report.current(id, loaded);
      })
      .catch((error) => console.error("[MessageAttachmentImage] 读取附件失败:", error));
    return () => {
      isWanted = false;
    };
  }, [id, localPath, mediaType]);

  if (!address) {
    return (
      <span
        role="img"
        aria-label={filename}
        className={classNames("max-w-full animate-breathe rounded-lg bg-hover", isSingle ? "h-50 w-70" : "size-70")}
      />
    );
  }
  return (
    <span className={classNames("group/image relative", isSingle ? "w-fit max-w-125" : "inline-flex max-w-full")}>
      <button
        type="button"
        aria-label={`放大图片：${filename}`}
        onClick={() => onOpen(index)}
        className="cursor-zoom-in rounded-lg"
      >
        <img
          src={address}
          alt={filename}
          onLoad={giveWidth}
          className={classNames(
            "rounded-lg border border-line",
            isSingle ? "max-h-[min(500px,50vh)] max-w-full" : "aspect-square w-70 object-cover",
          )}
        />
      </button>
      <button
        type="button"
        aria-label="保存图片"
        title="保存图片"
        onClick={() => saveImage(attachment)}
        className="absolute right-2 bottom-2 grid size-7 place-items-center rounded-md bg-raised text-ink opacity-0 shadow-menu focus-visible:opacity-100 group-hover/image:opacity-100"
      >
        <Download aria-hidden className="size-4" />
      </button>
    </span>
  );
}

export function AttachmentFileChip({ attachment: { filename } }: { attachment: AttachmentRecord }) {
  return (
    <span
      title={filename}
      className="inline-flex h-8 max-w-full items-center gap-1.5 rounded-md border border-line bg-raised px-2.5 text-xs"
    >
      <File aria-hidden className="size-3.5 shrink-0 text-ink-soft" />
      <span className="truncate">{truncateFileName(filename)}</span>
    </span>
  );
}
