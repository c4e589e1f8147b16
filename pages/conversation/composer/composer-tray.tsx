// Shows what will be sent with the next message: its files and a quote. The folders that are attached to the session are
// always shown.
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { type ReactNode, useEffect } from "react";
import { AttachmentChip } from "../../rendering/parts/attachment-chip.tsx";
import { isImageMediaType } from "../../rendering/parts/attachment-files.ts";
import { parentDirectory } from "../../rules/paths.ts";
import { removeMapKey } from "../../state/collections.ts";
import {
  type PendingAttachment,
  quotedSelectionAtom,
  sessionPendingAttachmentsAtomFamily,
} from "../../state/composer.ts";
import { useOpenFilePreview } from "../../state/open-file.ts";
import { SINGLE_CLICKS } from "../../ui/single-clicks.ts";
import { AttachedPathChip } from "./attachments/attached-path.tsx";
import { shownPathsAtomFamily } from "./attachments/new-files.ts";
import {
  findEarlierAttachments,
  removePendingAttachment,
  replaceWithEditedImage,
  writeClipboardDraft,
} from "./attachments/pending-attachments.ts";
import { QuoteChip } from "./quotes/quote-chip.tsx";

/** If there are more files than this, the tray shows their number. */
const MANY = 4;

/** Returns the number of items in the tray. */
export function useTraySize(sessionId: string): number {
  const quotes = useAtomValue(quotedSelectionAtom).has(sessionId) ? 1 : 0;
  const pending = useAtomValue(sessionPendingAttachmentsAtomFamily(sessionId)).length;
  return useAtomValue(shownPathsAtomFamily(sessionId)).length + pending + quotes;
}

interface ComposerTrayProps {
  sessionId: string;
  /** Opens the list of the attached paths. */
  trigger: ReactNode;
  onOpenList(): void;
}

export function ComposerTray({ sessionId, trigger, onOpenList }: ComposerTrayProps) {
  const paths = useAtomValue(shownPathsAtomFamily(sessionId));
  const pending = useAtomValue(sessionPendingAttachmentsAtomFamily(sessionId));
  const quote = useAtomValue(quotedSelectionAtom).get(sessionId);
  const setQuotes = useSetAtom(quotedSelectionAtom);
  return (
    <div className="flex max-h-56 flex-wrap items-center gap-2 overflow-y-auto px-3 pt-3">
      {trigger}
      {paths.map((attached) => (
        <AttachedPathChip key={attached.path} sessionId={sessionId} attached={attached} onOpenList={onOpenList} />
      ))}
      {pending.length > 0 && <PendingFiles sessionId={sessionId} files={pending} />}
      {quote && (
        <QuoteChip
          text={quote.text}
          filePath={quote.filePath}
          sourceLabel={quote.sourceLabel}
          onRemove={() => setQuotes((quotes) => removeMapKey(quotes, sessionId))}
        />
      )}
    </div>
  );
}

function PendingFiles({ sessionId, files }: { sessionId: string; files: PendingAttachment[] }) {
  const store = useStore();
  const openFilePreview = useOpenFilePreview();
  const hasEarlier = files.some((file) => file.isFromEarlier);
  useEffect(() => {
    if (hasEarlier) void findEarlierAttachments(store, sessionId);
  }, [store, sessionId, hasEarlier]);
  const replacerOf = (id: string) => (dataUrl: string) => replaceWithEditedImage(store, sessionId, id, dataUrl);
  const pictures = files.flatMap(({ id, filename, mediaType, previewUrl }) =>
    previewUrl && isImageMediaType(mediaType) ? [{ id, filename, previewUrl, onEditComplete: replacerOf(id) }] : [],
  );
  const openDraft = async (file: PendingAttachment) => {
    const filePath = await writeClipboardDraft(store, sessionId, file);
    if (!filePath) return;
    openFilePreview(sessionId, {
      filePath,
      previewOnly: true,
      readOnly: false,
      basePaths: [parentDirectory(filePath)],
    });
  };
  const hasMany = files.length > MANY;
  return (
    <section
      {...SINGLE_CLICKS}
      aria-label="待发送附件"
      tabIndex={hasMany ? 0 : undefined}
      className="flex flex-wrap items-center gap-2"
    >
      {hasMany && <p className="w-full text-ink-soft text-xs">已选 {files.length} 个附件</p>}
      {files.map((file) => (
        <AttachmentChip
          key={file.id}
          filename={file.filename}
          mediaType={file.mediaType}
          previewUrl={file.previewUrl}
          onRemove={() => removePendingAttachment(store, sessionId, file)}
          onClick={file.filename.startsWith("clipboard-") ? () => void openDraft(file) : undefined}
          onEditComplete={replacerOf(file.id)}
          imageSiblings={pictures}
          siblingIndex={pictures.findIndex(({ id }) => id === file.id)}
        />
      ))}
    </section>
  );
}
