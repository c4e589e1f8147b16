import type { ReactNode } from "react";
import { AttachmentChip } from "../rendering/parts/attachment-chip.tsx";
import type { PendingAttachment } from "../state/composer.ts";

interface AttachmentRowProps<Item> {
  items: readonly Item[];
  onRemove(item: Item): void;
  /** Called after a picture was edited. Without it, pictures can't be edited. */
  onEdited?: (item: Item, dataUrl: string) => void;
  /** Shown after the files. */
  children?: ReactNode;
}

/** Shows the files of a message that is being written. Its pictures open as one gallery. */
export function AttachmentRow<Item extends PendingAttachment>(props: AttachmentRowProps<Item>) {
  const { items, onRemove, onEdited, children } = props;
  if (items.length === 0 && !children) return null;
  const editorOf = (item: Item) => onEdited && ((dataUrl: string) => onEdited(item, dataUrl));
  const pictures = items.filter(({ previewUrl }) => previewUrl);
  const siblings = pictures.map((item) => ({
    previewUrl: item.previewUrl!,
    filename: item.filename,
    onEditComplete: editorOf(item),
  }));
  return (
    <div className="flex max-h-44 flex-wrap items-end gap-2 overflow-y-auto px-3 pt-3 empty:hidden">
      {items.map((item) => (
        <AttachmentChip
          key={item.id}
          filename={item.filename}
          mediaType={item.mediaType}
          previewUrl={item.previewUrl}
          imageSiblings={siblings}
          siblingIndex={pictures.indexOf(item)}
          onRemove={() => onRemove(item)}
          onEditComplete={editorOf(item)}
        />
      ))}
      {children}
    </div>
  );
}
