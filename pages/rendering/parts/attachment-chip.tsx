// A file above the composer that will be sent with the next message.
import { Paperclip, X } from "lucide-react";
import { type MouseEvent, type ReactNode, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { type GalleryItem, ImagePreviewDialog } from "../pictures/image-preview-dialog.tsx";
import { isImageMediaType, truncateFileName } from "./attachment-files.ts";

export interface AttachmentSibling {
  previewUrl: string;
  filename: string;
  onEditComplete?: (dataUrl: string) => void;
}

interface AttachmentChipProps {
  filename: string;
  mediaType: string;
  previewUrl?: string;
  onRemove(): void;
  onClick?(): void;
  /** If given, pictures can be edited. Called with the result as a PNG data address. */
  onEditComplete?: (dataUrl: string) => void;
  /** All pictures in the same row, so that the preview can go from one to the next. */
  imageSiblings?: readonly AttachmentSibling[];
  siblingIndex?: number;
}

export function AttachmentChip(props: AttachmentChipProps) {
  const { filename, mediaType, previewUrl, onRemove, onClick } = props;
  if (isImageMediaType(mediaType) && previewUrl) return <PictureChip {...props} previewUrl={previewUrl} />;
  const content = (
    <>
      <Paperclip aria-hidden className="size-3.5 shrink-0 text-ink-soft" />
      <span title={filename}>{truncateFileName(filename)}</span>
    </>
  );
  return (
    <Frame filename={filename} onRemove={onRemove} className="h-8 rounded-md border border-line bg-raised">
      {onClick ? (
        <button
          type="button"
          onClick={onClick}
          className="flex h-full items-center gap-1.5 rounded-md px-2.5 text-xs hover:bg-hover"
        >
          {content}
        </button>
      ) : (
        <span className="flex h-full items-center gap-1.5 px-2.5 text-xs">{content}</span>
      )}
    </Frame>
  );
}

function PictureChip(props: AttachmentChipProps & { previewUrl: string }) {
  const { filename, previewUrl, onRemove, onEditComplete, imageSiblings = [], siblingIndex = 0 } = props;
  const [shown, setShown] = useState<number | null>(null);
  const [isBroken, setIsBroken] = useState(false);
  const pictures: GalleryItem[] =
    imageSiblings.length > 1
      ? imageSiblings.map((sibling) => ({
          src: sibling.previewUrl,
          alt: sibling.filename,
          onEditComplete: sibling.onEditComplete,
        }))
      : [{ src: previewUrl, alt: filename, onEditComplete }];
  const own = imageSiblings.length > 1 ? siblingIndex : 0;
  return (
    <Frame filename={filename} onRemove={onRemove} className="size-18">
      <button
        type="button"
        aria-label={`放大图片：${filename}`}
        onClick={() => setShown(own)}
        className="size-full rounded-lg"
      >
        {!isBroken && (
          <img
            src={previewUrl}
            alt={filename}
            onError={() => setIsBroken(true)}
            className="size-full rounded-lg border border-line object-cover"
          />
        )}
      </button>
      <ImagePreviewDialog
        images={pictures}
        index={shown ?? own}
        open={shown !== null}
        onOpenChange={(open) => setShown(open ? own : null)}
        onIndexChange={setShown}
      />
    </Frame>
  );
}

interface FrameProps {
  filename: string;
  onRemove(): void;
  className: string;
  children: ReactNode;
}

function Frame({ filename, onRemove, className, children }: FrameProps) {
  const remove = (event: MouseEvent) => {
    event.stopPropagation();
    onRemove();
  };
  return (
    <span className={classNames("group/chip relative inline-flex shrink-0", className)}>
      {children}
      <button
        type="button"
        aria-label={`移除 ${filename}`}
        onClick={remove}
        onKeyDown={(event) => event.stopPropagation()}
        className="absolute -top-1.5 -right-1.5 grid size-4.5 place-items-center rounded-full bg-ink text-page opacity-0 focus-visible:opacity-100 group-hover/chip:opacity-100"
      >
        <X aria-hidden className="size-3" />
      </button>
    </span>
  );
}
