// Shows a picture, or several in turn, over the whole window.
import { ChevronLeft, ChevronRight, Download, X } from "lucide-react";
import { Dialog as Kit } from "radix-ui";
import type { KeyboardEvent, MouseEvent } from "react";
import { Button } from "../ui/button.tsx";
import { Dialog, OVERLAY } from "../ui/dialog.tsx";
import { useFocusReturn } from "../ui/focus-return.ts";

export interface GalleryItem {
  src: string;
  alt?: string;
  /** Offers to save the picture. */
  onSave?: () => void;
}

interface ImagePreviewDialogProps extends Partial<GalleryItem> {
  open: boolean;
  onOpenChange(open: boolean): void;
  /** In place of a single picture. */
  images?: readonly GalleryItem[];
  index?: number;
  onIndexChange?: (index: number) => void;
}

export function ImagePreviewDialog(props: ImagePreviewDialogProps) {
  const { open, onOpenChange, images = [], index = 0, onIndexChange } = props;
  const focusReturn = useFocusReturn({});
  const position = Math.min(Math.max(index, 0), Math.max(0, images.length - 1));
  const current = images[position] ?? (props.src ? { src: props.src, alt: props.alt, onSave: props.onSave } : null);
  if (!current) return null;
  const { src, alt, onSave } = current;
  const hasOthers = images.length > 1;
  const go = (steps: number) => onIndexChange?.((position + steps + images.length) % images.length);

  const onKeyDown = (event: KeyboardEvent) => {
    const steps = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key];
    if (!steps || !hasOthers || !onIndexChange) return;
    event.preventDefault();
    go(steps);
  };
  const closeFromOutside = (event: MouseEvent) => {
    if (event.target === event.currentTarget) onOpenChange(false);
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <Kit.Portal>
        <Kit.Overlay className={OVERLAY} />
        <Kit.Content
          className="no-drag fixed inset-0 z-100 grid place-items-center content-center gap-4 data-[state=closed]:animate-vanish data-[state=open]:animate-appear focus-visible:outline-none"
          onKeyDown={onKeyDown}
          onClick={closeFromOutside}
          {...focusReturn}
        >
          <Kit.Title className="sr-only">{alt || "图片预览"}</Kit.Title>
          <Kit.Description className="sr-only">{alt ? `预览图片：${alt}` : "图像作品"}</Kit.Description>
          <img
            src={src}
            alt={alt ?? ""}
            draggable={false}
            className="max-h-[85vh] max-w-[90vw] rounded-md object-contain"
          />
          <div className="flex gap-1 rounded-lg border border-line bg-raised p-1 shadow-menu">
            <Button variant="ghost" size="icon-sm" title="收起来" onClick={() => onOpenChange(false)}>
              <X />
              <span className="sr-only">收起来</span>
            </Button>
            {onSave && (
              <Button variant="ghost" size="icon-sm" title="保存图片" onClick={onSave}>
                <Download />
                <span className="sr-only">保存图片</span>
              </Button>
            )}
          </div>
          {hasOthers && (
            <>
              <Step side="left-4" label="上一张" onClick={() => go(-1)} icon={<ChevronLeft />} />
              <Step side="right-4" label="下一张" onClick={() => go(1)} icon={<ChevronRight />} />
              <span className="absolute top-4 rounded-full bg-raised px-3 py-1 text-ink text-xs tabular-nums">
                {position + 1} / {images.length}
              </span>
            </>
          )}
        </Kit.Content>
      </Kit.Portal>
    </Dialog>
  );
}

interface StepProps {
  side: string;
  label: string;
  icon: React.ReactNode;
  onClick: () => void;
}

function Step({ side, label, icon, onClick }: StepProps) {
  return (
    <Button
      variant="outline"
      size="icon"
      title={label}
      className={`absolute top-1/2 -translate-y-1/2 rounded-full ${side}`}
      onClick={onClick}
    >
      {icon}
      <span className="sr-only">{label}</span>
    </Button>
  );
}
