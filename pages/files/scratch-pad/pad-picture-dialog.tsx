// Shows or edits a picture of the scratch pad.
import type { Editor } from "@tiptap/core";
import { useEffect, useState } from "react";
import { EDIT_IMAGE_EVENT, type EditImageRequest } from "../../rendering/editor/media-views.ts";
import { ImagePreviewDialog } from "../../rendering/pictures/image-preview-dialog.tsx";

export function PadPictureDialog({ editor }: { editor: Editor }) {
  const [request, setRequest] = useState<EditImageRequest | null>(null);
  useEffect(() => {
    if (editor.isDestroyed) return;
    const { dom } = editor.view;
    const open = (event: Event) => setRequest((event as CustomEvent<EditImageRequest>).detail);
    dom.addEventListener(EDIT_IMAGE_EVENT, open);
    return () => dom.removeEventListener(EDIT_IMAGE_EVENT, open);
  }, [editor]);
  if (!request) return null;

  const replace = (src: string) => {
    const position = request.getPos();
    const picture = position === undefined ? null : editor.state.doc.nodeAt(position);
    if (picture?.type !== request.nodeType) return;
    editor.view.dispatch(editor.state.tr.setNodeMarkup(position!, null, { ...picture.attrs, src, width: null }));
    editor.view.focus();
  };
  return (
    <ImagePreviewDialog
      open
      onOpenChange={(isOpen) => isOpen || setRequest(null)}
      src={request.src}
      initialMode={request.mode}
      onEditComplete={replace}
    />
  );
}
